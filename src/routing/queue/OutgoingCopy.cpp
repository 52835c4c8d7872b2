#include "routing/queue/OutgoingCopy.h"

#include "data/codecs/FrameCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/TempFile.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/queue/Compression.h"

#include <QFile>

namespace {

bool IsCompressed(const QString& transferSyntax)
{
    return FindFrameCodec(transferSyntax) != FrameCodec::None;
}

// The pixels are stored otherwise than in most syntaxes: compressed, or with their bytes exchanged.
bool HasOwnPixelForm(const QString& transferSyntax)
{
    return IsCompressed(transferSyntax) || transferSyntax == QLatin1String(syntax::ExplicitBigEndian);
}

// What was compressed with a loss isn't compressed again.
bool IsToRecode(const QString& stored, const QString& wanted)
{
    return stored != wanted && (HasOwnPixelForm(stored) || IsCompressed(wanted))
        && !(IsCompressed(wanted) && IsLossySyntax(stored));
}

// False when the image can't be compressed that way: it goes as it is then.
bool TryConvert(const QString& source, const QString& target, const OutgoingForm& form)
{
    try {
        ConvertTransferSyntax(source, target, form.transferSyntax, form.quality);
        return true;
    } catch (const Exception& error) {
        if (!IsCompressed(form.transferSyntax))
            throw;
        LogWarning(QStringLiteral("Send queue"), error.Message());
        return false;
    }
}

}

OutgoingForm FormOf(const JobProtocol& protocol, const QString& anonymizerKey)
{
    const CompressionChoice& compression = CompressionOf(protocol.compression);
    return {QLatin1String(compression.transferSyntax), compression.quality, anonymizerKey,
        protocol.areLettersChecked};
}

TOutgoingCopy::TOutgoingCopy(const QString& source, const OutgoingForm& form)
    : m_path(GetTempFileNameIn(GetApplication()->GetTempDir(), QStringLiteral("Outgoing*.~dcm")))
{
    try {
        TDicomObject object;
        object.LoadFromFile(source);
        if (!object.IsComplete())
            throw EAbort(QStringLiteral("File %1 is incomplete.").arg(source));
        const QString stored = object.GetTransferSyntax();
        const QString wanted = form.transferSyntax.isEmpty() ? stored : form.transferSyntax;
        const bool hasPixels = object.Data().Find(tag::PixelData) != nullptr;
        const bool isRecoded = hasPixels && IsToRecode(stored, wanted) && TryConvert(source, m_path, form);
        if (isRecoded && form.anonymizerKey.isEmpty())
            return;

        TDicomObject copy;
        copy.LoadFromFile(isRecoded ? m_path : source);
        if (!form.anonymizerKey.isEmpty())
            Anonymize(copy.Data(), form.anonymizerKey, form.areLettersChecked);
        const bool isRewritten = !IsCompressed(wanted) && !(hasPixels && HasOwnPixelForm(stored));
        copy.SaveToFileAs(m_path, isRewritten ? wanted : copy.GetTransferSyntax());
    } catch (...) {
        QFile::remove(m_path);
        throw;
    }
}

TOutgoingCopy::~TOutgoingCopy()
{
    QFile::remove(m_path);
}
