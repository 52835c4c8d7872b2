#include "routing/queue/Sender.h"

#include "foundation/dicom/DicomObject.h"
#include "platform/Exception.h"

#include <QFileInfo>

void TSender::CheckIdentity(const JobImage& image)
{
    TDicomObject header;
    header.LoadFromFile(image.path);
    if (!image.sopInstanceUID.isEmpty()
        && header.Data().GetString(tag::SOPInstanceUID) != image.sopInstanceUID)
        throw EAbort(QStringLiteral("%1 holds another image.").arg(image.path));
    if (!header.IsComplete())
        throw EAbort(QStringLiteral("File %1 is incomplete.").arg(image.path));
}

void TSender::NoteFailure(const JobImage& image)
{
    try {
        throw;
    } catch (const EInOutError& error) { // the disk is full: there may be room at the next try
        NoteError(error.Message());
    } catch (const std::bad_alloc&) { // memory may suffice at the next try
        NoteError(QStringLiteral("There is not enough memory for %1.").arg(image.path));
    } catch (const std::exception& error) {
        // A stored image whose file is gone was moved or deleted meanwhile: the next try looks for it.
        if (image.id == 0 || QFileInfo::exists(image.path))
            ++m_hopeless;
        NoteError(QString::fromUtf8(error.what()));
    }
}

void TSender::NoteError(const QString& text)
{
    if (m_error.isEmpty())
        m_error = text;
}
