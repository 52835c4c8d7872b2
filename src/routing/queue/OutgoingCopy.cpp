#include "routing/queue/OutgoingCopy.h"

#include "data/codecs/FrameCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/TempFile.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/anonymous/PixelSecrets.h"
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

bool IsToRecode(const QString& stored, const QString& wanted)
{
    return stored != wanted && (HasOwnPixelForm(stored) || IsCompressed(wanted));
}

// False when the image can't be compressed that way: it goes as it is then.
bool TryConvert(const QString& source, const QString& target, const QString& transferSyntax, int quality)
{
    try {
        ConvertTransferSyntax(source, target, transferSyntax, quality);
        return true;
    } catch (const EInOutError&) {
        throw; // a full disk has no room for an unconverted copy either
    } catch (const std::exception& error) {
        if (!IsCompressed(transferSyntax))
            throw;
        LogWarning(QStringLiteral("Send queue"), QString::fromUtf8(error.what()));
        return false;
    }
}

// False for a compression that can't be decoded, as JPEG-LS. Today's devices draw nothing within the pixels:
// such an image may leave unless its header names an overlay there.
bool MayDecode(const TDicomObject& image)
{
    if (FindFrameCodec(image.GetTransferSyntax()))
        return true;
    if (OverlayBits(image.Data()) != 0)
        throw EAbort(
            QStringLiteral("The image can't be made anonymous: it has an overlay within its pixels, and "
                           "the program can't decode their compression."));
    return false;
}

// Writes the image with decoded pixels that hide nothing. False when nothing was hidden in its compressed
// pixels: they can stay as they are.
bool Uncover(const QString& source, const QString& target)
{
    TDicomObject image;
    image.LoadFromFile(source);
    const std::int64_t bitsStored = image.Data().GetInt(tag::BitsStored);
    const std::int64_t highBit = image.Data().GetInt(tag::HighBit);
    // A decoder would limit the values to the bits that are announced, and letters above them with these.
    const std::int64_t allBits = image.Data().GetInt(tag::BitsAllocated);
    image.Data().SetInt(tag::BitsStored, allBits);
    image.Data().SetInt(tag::HighBit, allBits - 1);
    image.SaveToFile(target);
    ConvertTransferSyntax(target, target, QLatin1String(syntax::ExplicitLittleEndian));
    image.LoadFromFile(target);
    image.Data().SetInt(tag::BitsStored, bitsStored);
    image.Data().SetInt(tag::HighBit, highBit);
    if (!RemovePixelSecrets(image.Data()))
        return false;
    image.SaveToFile(target);
    return true;
}

}

OutgoingForm FormOf(const JobProtocol& protocol, const QString& anonymizerKey)
{
    const CompressionChoice& compression = CompressionOf(protocol.compression);
    return {QLatin1String(compression.transferSyntax), compression.quality, anonymizerKey,
        protocol.areLettersChecked};
}

OutgoingForm FormFor(const JobImage& image, OutgoingForm form)
{
    form.areLettersChecked = form.areLettersChecked && !image.isUnseen;
    return form;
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
        const bool isAnonymous = !form.anonymizerKey.isEmpty();
        // What was compressed with a loss isn't compressed again.
        const bool mayRecode = hasPixels && !(IsCompressed(wanted) && IsLossySyntax(stored));
        if (!isAnonymous && mayRecode && IsToRecode(stored, wanted)
            && TryConvert(source, m_path, wanted, form.quality))
            return;

        if (isAnonymous && MayHideInCompression(object.Data()) && MayDecode(object)
            && Uncover(source, m_path))
            object.LoadFromFile(m_path);
        if (isAnonymous)
            Anonymize(object.Data(), form.anonymizerKey, form.areLettersChecked);
        const QString now = object.GetTransferSyntax();
        const bool isRewritten = !IsCompressed(wanted) && !(hasPixels && HasOwnPixelForm(now));
        object.SaveToFileAs(m_path, isRewritten ? wanted : now);
        // Compression comes last, as it would keep what is hidden.
        if (isAnonymous && mayRecode && IsToRecode(now, wanted))
            TryConvert(m_path, m_path, wanted, form.quality);
    } catch (...) {
        QFile::remove(m_path);
        throw;
    }
}

TOutgoingCopy::~TOutgoingCopy()
{
    QFile::remove(m_path);
}
