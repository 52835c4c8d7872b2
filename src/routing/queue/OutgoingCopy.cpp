#include "routing/queue/OutgoingCopy.h"

#include "data/codecs/FrameCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/TempFile.h"
#include "routing/anonymous/Anonymizer.h"

#include <QFile>

namespace {

// What was compressed with a loss isn't compressed again, and other objects than images have nothing to
// compress.
bool IsToConvert(const TDicomObject& object, const QString& transferSyntax)
{
    return !transferSyntax.isEmpty() && object.GetTransferSyntax() != transferSyntax
        && !(FindFrameCodec(transferSyntax) != FrameCodec::None && IsLossySyntax(object.GetTransferSyntax()));
}

}

TOutgoingCopy::TOutgoingCopy(const QString& source, const OutgoingForm& form)
    : m_path(GetTempFileNameIn(GetApplication()->GetTempDir(), QStringLiteral("Outgoing*.~dcm")))
{
    try {
        TDicomObject object;
        object.LoadFromFile(source);
        if (!object.IsComplete())
            throw EAbort(QStringLiteral("File %1 is incomplete.").arg(source));
        const bool isImage = object.Data().Find(tag::PixelData) != nullptr;
        const bool isConverted = isImage && IsToConvert(object, form.transferSyntax);
        if (isConverted)
            ConvertTransferSyntax(source, m_path, form.transferSyntax, form.quality);
        if (isConverted && form.anonymizerKey.isEmpty())
            return;

        TDicomObject copy;
        copy.LoadFromFile(isConverted ? m_path : source);
        if (!form.anonymizerKey.isEmpty())
            Anonymize(copy.Data(), form.anonymizerKey);
        if (!isImage && FindFrameCodec(form.transferSyntax) == FrameCodec::None)
            copy.SaveToFileAs(m_path, form.transferSyntax);
        else
            copy.SaveToFile(m_path);
    } catch (...) {
        QFile::remove(m_path);
        throw;
    }
}

TOutgoingCopy::~TOutgoingCopy()
{
    QFile::remove(m_path);
}
