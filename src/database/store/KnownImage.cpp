/*
 * Tells whether an arriving image is the same as the stored file with its UID. CompareWithStored
 * loads the stored file, sorts out damaged and foreign ones and then goes one of two ways: objects
 * with frames are compared picture by picture, those without by a few elements of their content.
 * The bytes of a frame are compared first, and both sides are decoded and converted for display
 * where these differ. HasContentOf and Holds call each other to go down into nested sequences.
 */
#include "database/store/KnownImage.h"

#include "data/buffers/BufferAllocator.h"
#include "data/codecs/FrameCodec.h"
#include "foundation/frames/ColourPalette.h"
#include "foundation/frames/FrameDecoder.h"
#include "foundation/frames/RawFetch.h"
#include "interfaces/DataBase.h"

namespace {

// What objects without pixels are about.
constexpr DicomTag kContents[] = {
    tag::EncapsulatedDocument, tag::ContentSequence, tag::WaveformSequence, tag::GraphicAnnotationSequence};

// A sequence never equals a plain element, even when both are empty. Items are compared in their
// order and must be as many; the stored item may have further elements, since HasContentOf asks in
// one direction only. Plain elements must agree byte for byte, so "1.0" and "1.00" differ.
bool Holds(const TDataset& other, const TElement& element)
{
    const TElement* same = other.Find(element.GetTag());
    const TSequence* items = element.GetSequence();
    if (!same || !items != !same->GetSequence())
        return false;
    return items ? std::ranges::equal(*items, *same->GetSequence(),
               [](const auto& item, const auto& stored) { return HasContentOf(*stored, *item); })
                 : element.GetRawData() == same->GetRawData();
}

// As it is shown, in whatever way its samples are laid out. Null when it can't be.
std::shared_ptr<IImgBuffer> PictureOf(const TDicomObject& image, int frame)
{
    const PixelDescription& layout = image.GetPixelDescription();
    PixelBlockPtr pixels;
    try {
        // Raises an error when there is no codec for the syntax: callers ask IsReadable before.
        if (image.IsCompressed())
            pixels = DecodeFrame(FindFrameCodec(image.GetTransferSyntax()).value(),
                BytesOf(image.ReadFrameBytes(frame)), layout);
        else
            TFrameDecoder(image).DecodeFrame(frame, nullptr, pixels);
    } catch (const ECodecError&) {
        return nullptr;
    }
    const DisplayFormat format = GetDisplayFormat(layout);
    if (!pixels || format == DisplayFormat::None)
        return nullptr;
    TBufferAllocator allocator;
    std::shared_ptr<IImgBuffer> picture;
    if (format == DisplayFormat::Grey)
        picture = allocator.AllocImgBuffer(layout.columns, layout.rows, 2);
    else
        picture = allocator.AllocBitmapBuffer(layout.columns, layout.rows);
    // Null would mean that the picture can't be decoded, and ComparePictures would then call an
    // intact stored file damaged.
    if (!picture)
        throw EDBStore(QStringLiteral("The memory is too short to compare the image with the stored one."));
    const auto palette = ReadColourPalette(image.Data());
    return ConvertPixels(layout, *pixels, palette ? &*palette : nullptr, *picture) ? picture : nullptr;
}

bool IsReadable(const TDicomObject& image)
{
    return !image.IsCompressed() || FindFrameCodec(image.GetTransferSyntax());
}

bool IsSamePicture(IImgBuffer& one, IImgBuffer& other)
{
    // Only the bytes of the pixels count: what a scan line has behind them says nothing about the
    // picture.
    const std::size_t line = std::size_t(one.GetWidth()) * one.GetBytesPerPixel();
    if (one.GetWidth() != other.GetWidth() || one.GetHeight() != other.GetHeight()
        || one.GetBytesPerPixel() != other.GetBytesPerPixel())
        return false;
    for (int row = 0; row < one.GetHeight(); ++row)
        if (!std::ranges::equal(one.GetScanLine(row).first(line), other.GetScanLine(row).first(line)))
            return false;
    return true;
}

// Losses of a compression even out over a small square, up to where nobody would diagnose with the picture
// any more. A letter or a mark that somebody has put into it doesn't.
template <class Sample> bool DiffersByLosses(IImgBuffer& one, IImgBuffer& other)
{
    constexpr int kSquare = 8;
    constexpr double kMostOfRange = 0.04;
    const int channels = one.GetBytesPerPixel() / int(sizeof(Sample));
    const int squares = (one.GetWidth() + kSquare - 1) / kSquare;
    // One sum for each channel of each square in the current band of eight rows. A width of 20
    // needs three squares, the last one four pixels wide.
    std::vector<int> differences(std::size_t(squares) * channels);
    int largest = 0;
    int low = std::numeric_limits<Sample>::max();
    int high = 0;
    for (int row = 0; row < one.GetHeight(); ++row) {
        const auto* first = reinterpret_cast<const Sample*>(one.GetScanLine(row).data());
        const auto* second = reinterpret_cast<const Sample*>(other.GetScanLine(row).data());
        for (int x = 0; x < one.GetWidth(); ++x)
            for (int channel = 0; channel < channels; ++channel, ++first, ++second) {
                // The signs stay, so that deviations up and down cancel each other out. Pixel 17
                // of three channels adds its second channel to sum 17 / 8 * 3 + 1 = 7.
                differences[x / kSquare * channels + channel] += *first - *second;
                low = std::min<int>(low, *second);
                high = std::max<int>(high, *second);
            }
        // The sums are complete in the last row of a band or of the picture: with 20 rows, after
        // rows 7, 15 and 19.
        if (row % kSquare < kSquare - 1 && row < one.GetHeight() - 1)
            continue;
        for (int& difference : differences)
            largest = std::max(largest, std::abs(std::exchange(difference, 0)));
    }
    // The limit follows the range of the second picture, so a faint image allows less than one of
    // full contrast. With samples from 0 to 255 it is 0.04 * 255 * 64 = 652.8, about 10 for each
    // pixel of a square. Ten pixels that a letter has made brighter by 200 give 2000 and exceed
    // it.
    return largest <= kMostOfRange * (high - low) * kSquare * kSquare;
}

bool IsSimilarPicture(IImgBuffer& one, IImgBuffer& other)
{
    if (one.GetBytesPerPixel() != other.GetBytesPerPixel())
        return false;
    return one.GetBytesPerPixel() == 2 ? DiffersByLosses<std::uint16_t>(one, other)
                                       : DiffersByLosses<std::uint8_t>(one, other);
}

bool HasLosses(const TDicomObject& image)
{
    return IsLossySyntax(image.GetTransferSyntax())
        || image.Data().GetString(tag::LossyImageCompression) == u"01"; // compressed once, expanded since
}

// Other ends the comparison at once, while Damaged, Lossy and Similar wait for the remaining
// frames, because one of these may still show another picture.
KnownImage ComparePictures(const TDicomObject& image, const TDicomObject& stored)
{
    const PixelDescription& size = image.GetPixelDescription();
    const PixelDescription& storedSize = stored.GetPixelDescription();
    if (image.GetFrames().size() != stored.GetFrames().size() || size.rows != storedSize.rows
        || size.columns != storedSize.columns)
        return KnownImage::Other;

    const bool hasLosses = HasLosses(image);
    const bool storedHasLosses = HasLosses(stored);
    // The same picture has other numbers then.
    const bool isLossy = hasLosses != storedHasLosses
        || (hasLosses && image.GetTransferSyntax() != stored.GetTransferSyntax());
    // Both must be readable, or a missing codec for the stored file would look like damage to it.
    const bool areReadable = IsReadable(image) && IsReadable(stored);
    KnownImage result = KnownImage::Same;
    for (int frame = 0; frame < int(image.GetFrames().size()); ++frame) {
        // Equal bytes need no decoding, so even images without a codec can be found the same.
        if (image.ReadFrameBytes(frame) == stored.ReadFrameBytes(frame))
            continue;
        const auto picture = areReadable ? PictureOf(image, frame) : nullptr;
        if (!picture)
            return KnownImage::Other; // perhaps the same, but nobody can tell
        const auto storedPicture = PictureOf(stored, frame);
        if (!storedPicture) {
            // A later frame that is merely similar doesn't replace this, but one that differs
            // still makes it Other.
            result = KnownImage::Damaged;
        } else if (!IsSamePicture(*picture, *storedPicture)) {
            // When both have the same lossy syntax, or neither has losses, equal pictures have
            // equal samples, and no deviation is allowed.
            if (!isLossy || !IsSimilarPicture(*picture, *storedPicture))
                return KnownImage::Other;
            if (result == KnownImage::Same)
                result = storedHasLosses && !hasLosses ? KnownImage::Lossy : KnownImage::Similar;
        }
    }
    return result;
}

}

// Asks in one direction: what the other has beyond the image doesn't matter. To find two headers
// equal, it has to be called both ways.
bool HasContentOf(const TDataset& other, const TDataset& image)
{
    return std::ranges::all_of(image, [&](const auto& element) {
        // Each program writes a file meta group and lengths of groups of its own.
        const DicomTag tag = element->GetTag();
        return TagGroup(tag) == 2 || TagElement(tag) == 0 || tag == tag::WindowCenter
            || tag == tag::WindowWidth || Holds(other, *element);
    });
}

KnownImage CompareWithStored(const TDicomObject& image, const QString& storedFile)
{
    TDicomObject stored;
    try {
        stored.LoadFromFile(storedFile);
    } catch (const EDicomException&) {
        // The content itself is broken here. Other errors, below, say nothing about the content,
        // so they must not lead to the verdict that the file is damaged.
        return KnownImage::Damaged;
    } catch (const Exception& error) {
        throw EDBStore(QStringLiteral("The stored file can't be read: %1").arg(error.Message()));
    }
    const QString uid = stored.Data().GetString(tag::SOPInstanceUID);
    // The file may be the only copy of another image.
    if (!uid.isEmpty() && uid != image.Data().GetString(tag::SOPInstanceUID))
        throw EDBStore(QStringLiteral("The stored file holds another image. (%1)").arg(storedFile));
    // A file without a UID gets past the check above and ends here as damaged, not as another
    // image.
    if (uid.isEmpty() || !stored.IsComplete())
        return KnownImage::Damaged;
    // If just one of them has frames, their numbers differ and ComparePictures answers Other.
    if (!image.GetFrames().empty() || !stored.GetFrames().empty())
        return ComparePictures(image, stored);
    // Only what the arriving object has is looked up in the stored one; an element that it lacks
    // itself is no difference.
    const bool isSame = std::ranges::all_of(kContents, [&](DicomTag tag) {
        const TElement* content = image.Data().Find(tag);
        return !content || Holds(stored.Data(), *content);
    });
    return isSame ? KnownImage::Same : KnownImage::Other;
}
