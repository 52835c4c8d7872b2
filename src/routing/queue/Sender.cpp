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

void TSender::NoteProblem(const JobImage& image, const QString& text)
{
    if (image.id == 0 || QFileInfo::exists(image.path))
        ++m_hopeless;
    NoteError(text);
}

void TSender::NoteError(const QString& text)
{
    if (m_error.isEmpty())
        m_error = text;
}
