/*
 * Blanks what an image's pixel data holds beside the picture. RemovePixelSecrets first asks
 * HasOnlyPixels, which judges by header and length alone, whether there is anything to look for.
 * Encapsulated data then goes to CleanFragments, which cleans each frame by its kind, and other
 * data to CleanPixels, which zeroes the gaps around frames and the spare bits. Both work on a copy
 * that is stored at the very end, so an exception leaves the dataset's pixels as they were.
 * MayHideInCompression changes nothing and tells of compressed frames whose spare bits only a
 * decoder can reach.
 */
#include "routing/anonymous/PixelSecrets.h"

#include "data/codecs/PrivateCompression.h"
#include "foundation/dicom/FrameTable.h"
#include "foundation/dicom/StoredPixels.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/anonymous/PictureNotes.h"
#include "routing/anonymous/RunLengths.h"
#include "routing/anonymous/SpareBits.h"

#include <QtEndian>

namespace {

constexpr qsizetype kItemHeader = 8;
constexpr qsizetype kItemLength = 4; // where it stands in the header

std::uint32_t NumberAt(const QByteArray& bytes, qsizetype position)
{
    return qFromLittleEndian<std::uint32_t>(bytes.constData() + position);
}

// Walks from item to item and stops at another tag or when less than a header is left. The first
// item is the offset table and never becomes a fragment. Behind an empty table, the first
// fragment's header stands at 8 and its bytes begin at 16. Ranges count from the start of the
// value.
FragmentList ListFragments(const QByteArray& value)
{
    constexpr std::uint32_t kItem = 0xE000FFFE; // the tag of an item as a number
    std::vector<ByteRange> items;
    for (qsizetype at = 0; at + kItemHeader <= value.size() && NumberAt(value, at) == kItem;) {
        const qsizetype begin = at + kItemHeader;
        // A length that points beyond the end is cut to what is left, so every range can be sliced
        // without a further check.
        const auto size = std::min<qsizetype>(NumberAt(value, at + kItemLength), value.size() - begin);
        items.push_back({std::uint64_t(begin), std::uint64_t(size)});
        at = begin + size;
    }
    FragmentList list;
    if (items.empty())
        return list;
    const ByteRange table = items.front(); // tells where the frames begin
    for (std::uint64_t at = 0; at + 4 <= table.length; at += 4)
        list.frameOffsets.push_back(NumberAt(value, qsizetype(table.offset + at)));
    list.fragments.assign(items.begin() + 1, items.end());
    // The function holds a reference to value, so the list must not outlive those bytes, and they
    // must not change while frames are being located.
    list.startsPicture = [&value](const ByteRange& fragment) {
        const QByteArrayView bytes = QByteArrayView(value).sliced(fragment.offset, fragment.length);
        return IsPicture(bytes) || IsRunLengths(bytes);
    };
    return list;
}

QByteArray Join(const QByteArray& value, const FrameLocation& frame)
{
    QByteArray bytes;
    for (const ByteRange& part : frame.ranges)
        bytes += QByteArrayView(value).sliced(part.offset, part.length);
    return bytes;
}

// The bytes must be at least as many as the frame's ranges take together, since nothing is checked
// here. Cleaning must therefore keep a frame's length.
void CopyTo(QByteArray& value, const FrameLocation& frame, const QByteArray& bytes)
{
    auto source = bytes.begin();
    for (const ByteRange& part : frame.ranges) {
        std::copy_n(source, part.length, value.begin() + part.offset);
        source += part.length;
    }
}

// Raises EAbort when the number of frames can't be read: what follows the first one may be further frames.
void RequireFrameCount(const TDataset& data)
{
    const TElement* const count = data.Find(tag::NumberOfFrames);
    if (count && count->GetValueLength() > 0 && !count->AsInt())
        throw EAbort(
            QStringLiteral("The image can't be made anonymous: its number of frames can't be read."));
}

SpecialWords SpecialWordsOf(const TDataset& data)
{
    const std::int64_t padding = data.GetInt(tag::PixelPaddingValue);
    return {padding, data.GetInt(tag::PixelPaddingRangeLimit, padding), OverlayBits(data)};
}

// The frame without what lies beside its pixels.
QByteArray CleanFrame(const QByteArray& frame, const TDataset& data)
{
    // The content decides first; the transfer syntax is only asked about frames of no known kind.
    // An empty frame counts as blank.
    if (IsPicture(frame))
        return WithoutNotes(frame);
    if (IsRunLengths(frame))
        return CleanRunLengths(frame, DescribePixels(data).layout, SpecialWordsOf(data));
    const bool isBlank = std::ranges::all_of(frame, [](char byte) { return byte == 0; });
    if (isBlank || IsBzipFrame(BytesOf(frame)))
        return frame; // such a frame holds nothing but pixels
    if (data.GetString(tag::TransferSyntaxUID).startsWith(QLatin1String(kVideoSyntaxes)))
        throw ENeverAnonymous(QStringLiteral("A video can't be made anonymous."));
    RaiseDamagedFrame();
}

QByteArray CleanFragments(const QByteArray& value, const TDataset& data)
{
    const int frameCount = DescribePixels(data).frameCount;
    QByteArray clean = value;
    // Readers ignore a wrong table, and find the frames without it.
    if (!IsOffsetTableValid(ListFragments(value), frameCount)) {
        // A table of 12 bytes loses bytes 8 to 19 and gets the length 0; all fragments move
        // forward by 12, so they must be listed anew afterwards.
        clean.remove(kItemHeader, NumberAt(value, kItemLength));
        std::fill_n(clean.begin() + kItemLength, 4, '\0');
    }
    // Shares its bytes with clean until the first write below, which gives clean its own. The list
    // and Join thus still read the original fragments.
    const QByteArray source = clean;
    const FragmentList list = ListFragments(source);
    if (list.fragments.size() > 1)
        RequireFrameCount(data);
    // Everything is blanked first and only cleaned frames are copied back, so fragments that
    // belong to no frame stay zero. The item headers lie outside the ranges and survive.
    for (const ByteRange& fragment : list.fragments)
        std::fill_n(clean.begin() + fragment.offset, fragment.length, '\0');
    const std::vector<FrameLocation> locations = LocateCompressedFrames(list, frameCount);
    std::size_t damaged = 0;
    for (const FrameLocation& location : locations) {
        const QByteArray frame = Join(source, location);
        try {
            CopyTo(clean, location, CleanFrame(frame, data));
        } catch (const EDamagedFrame&) { // no program can show this frame; the others are worth sending
            // Of three frames two may be damaged; the third failure is passed on, as is that of a
            // single frame.
            if (++damaged == locations.size())
                throw;
            CopyTo(clean, location, EmptyPicture(frame));
        }
    }
    return clean;
}

std::vector<FrameLocation> LocatePixels(const StoredPixels& pixels, std::int64_t length)
{
    const auto& [layout, frameCount] = pixels;
    if (layout.bitsAllocated % 8 == 0)
        return LocateNativeFrames(
            {0, std::uint64_t(length)}, layout.StoredFrameSize(length / frameCount), frameCount);
    // Bits are packed without gaps, also from one frame to the next.
    const std::int64_t bits =
        layout.PixelCount() * layout.samplesPerPixel * frameCount * layout.bitsAllocated;
    // Three frames of 100 pixels with one bit each take 300 bits, thus 38 bytes. The second begins
    // within a byte, so all are treated as one range.
    return LocateNativeFrames({0, std::uint64_t(length)}, (bits + 7) / 8, 1);
}

template <class Word> void CleanWords(QByteArray& pixels, const SpareBits& bits)
{
    bits.Clean(std::span(reinterpret_cast<Word*>(pixels.data()), pixels.size() / sizeof(Word)));
}

QByteArray CleanPixels(const QByteArray& value, const TDataset& data)
{
    const StoredPixels pixels = DescribePixels(data, value.size());
    const PixelDescription& layout = pixels.layout;
    if (IsPicture(value) && value.size() < layout.FrameSize()) // compressed, whatever the header says
        return WithoutNotes(value);

    const std::vector<FrameLocation> frames = LocatePixels(pixels, value.size());
    // With a frame of 100 bytes, 200 bytes could hold a second one, which would be blanked below
    // as a rest; 199 couldn't.
    if (frames.size() == 1 && value.size() / 2 >= std::int64_t(frames.front().Length()))
        RequireFrameCount(data);
    QByteArray clean = value;
    auto end = clean.begin(); // of the frame before
    for (const FrameLocation& frame : frames) {
        // Zeroes the gap since the frame before. This needs frames in ascending order, each in a
        // single range.
        const auto begin = clean.begin() + qsizetype(frame.ranges.front().offset);
        std::fill(end, begin, '\0');
        end = begin + qsizetype(frame.Length());
    }
    std::fill(end, clean.end(), '\0');

    if (const auto bits = SpareBits::Find(layout, SpecialWordsOf(data))) {
        if (layout.bitsAllocated == 8)
            CleanWords<std::uint8_t>(clean, *bits);
        else if (layout.bitsAllocated == 16)
            CleanWords<std::uint16_t>(clean, *bits);
        else
            CleanWords<std::uint32_t>(clean, *bits);
    }
    return clean;
}

// Whether there is nothing to look for. Large images needn't be read then.
bool HasOnlyPixels(const TElement& element, const TDataset& data)
{
    const std::int64_t length = element.GetValueLength();
    const auto [layout, frameCount] = DescribePixels(data, length);
    return !element.IsEncapsulated() && !SpareBits::Find(layout, {})
        && layout.StoredFrameSize(length / frameCount) * frameCount == length;
}

}

bool MayHideInCompression(const TDataset& data)
{
    const TElement* const pixels = data.Find(tag::PixelData);
    const auto [layout, frameCount] = DescribePixels(data);
    if (!pixels || !pixels->IsEncapsulated() || !SpareBits::Find(layout, {}))
        return false;
    const QByteArray& value = pixels->GetRawData();
    const std::vector<FrameLocation> frames = LocateCompressedFrames(ListFragments(value), frameCount);
    return std::ranges::any_of(frames, [&](const FrameLocation& location) {
        const QByteArray frame = Join(value, location);
        try {
            // A picture of 16 bits where the header stores 12 has room for more. Run lengths
            // aren't asked for, as CleanFrame cleans them without a decoder.
            return IsBzipFrame(BytesOf(frame))
                || (IsPicture(frame) && PrecisionOf(frame) > layout.bitsStored);
        } catch (const EDamagedFrame&) {
            return false; // a damaged frame shows nothing
        }
    });
}

std::uint32_t OverlayBits(const TDataset& data)
{
    constexpr int kMostOverlays = 16;
    std::uint32_t bits = 0;
    for (int i = 0; i < kMostOverlays; ++i) {
        const DicomTag group = MakeTag(2 * i, 0); // distance from the first overlay's group
        const std::int64_t bit = data.GetInt(group + tag::OverlayBitPosition);
        // An overlay with its own data doesn't lie in the pixels. Position 12 gives 0x1000; the
        // limit of 32 keeps the shift defined.
        if (bit > 0 && bit < 32 && !data.HasValue(group + tag::OverlayData))
            bits |= 1u << bit;
    }
    return bits;
}

bool RemovePixelSecrets(TDataset& data)
{
    TElement* const pixels = data.Find(tag::PixelData);
    if (!pixels || HasOnlyPixels(*pixels, data))
        return false;
    const QByteArray& value = pixels->GetRawData();
    QByteArray clean = pixels->IsEncapsulated() ? CleanFragments(value, data) : CleanPixels(value, data);
    // Cleaning may find nothing, for instance when spare bits are zero already; the element is
    // then left untouched.
    if (clean == value)
        return false;
    pixels->SetRawData(std::move(clean));
    return true;
}
