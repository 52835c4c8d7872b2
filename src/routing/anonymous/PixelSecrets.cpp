#include "routing/anonymous/PixelSecrets.h"

#include "data/codecs/PrivateCompression.h"
#include "routing/anonymous/Anonymizer.h"

#include <QtEndian>

#include <cstring>

namespace {

constexpr qsizetype kItemHeader = 8;

struct Fragment
{
    qsizetype begin;
    qsizetype size;
};

std::uint32_t NumberAt(const QByteArray& bytes, qsizetype position)
{
    return qFromLittleEndian<std::uint32_t>(bytes.constData() + position);
}

// Without the first one, which tells where the frames begin.
std::vector<Fragment> FragmentsOf(const QByteArray& value)
{
    constexpr std::uint32_t kItem = 0xE000FFFE; // the tag of an item as a number
    std::vector<Fragment> fragments;
    for (qsizetype at = 0; at + kItemHeader <= value.size() && NumberAt(value, at) == kItem;) {
        const qsizetype size = NumberAt(value, at + 4);
        fragments.push_back({at + kItemHeader, std::min(size, value.size() - at - kItemHeader)});
        at += kItemHeader + size;
    }
    if (!fragments.empty())
        fragments.erase(fragments.begin());
    return fragments;
}

bool IsJpeg(QByteArrayView frame)
{
    return frame.startsWith("\xFF\xD8\xFF");
}

bool IsJpeg2000(QByteArrayView frame)
{
    return frame.startsWith("\xFF\x4F\xFF\x51");
}

// Some programs don't take the picture out of its file.
bool IsJpeg2000File(QByteArrayView frame)
{
    return frame.startsWith(QByteArrayView("\0\0\0\x0CjP", 6));
}

bool IsPicture(QByteArrayView frame)
{
    return IsJpeg(frame) || IsJpeg2000(frame) || IsJpeg2000File(frame);
}

// Run lengths begin with the number of their parts, and where each of those begins.
constexpr qsizetype kRunsHeader = 64;
constexpr int kMostParts = 15;

bool IsRunLengths(QByteArrayView frame)
{
    if (frame.size() < kRunsHeader)
        return false;
    const auto count = qFromLittleEndian<std::uint32_t>(frame.data());
    return count >= 1 && count <= kMostParts
        && qFromLittleEndian<std::uint32_t>(frame.data() + 4) == kRunsHeader;
}

// Each begins with this byte, in JPEG and in JPEG 2000.
constexpr char kMark = '\xFF';
constexpr qsizetype kMarkerSize = 2;

namespace marker {
constexpr std::uint8_t End = 0xD9; // of the picture, in both
// JPEG
constexpr std::uint8_t Scan = 0xDA;
constexpr std::uint8_t Comment = 0xFE;
// JPEG 2000
constexpr std::uint8_t Size = 0x51;
constexpr std::uint8_t Comment2000 = 0x64;
constexpr std::uint8_t Tile = 0x90;
constexpr std::uint8_t TileData = 0x93;
}

// A marker with what belongs to it. Behind that of the end comes what is no part of the picture.
struct Segment
{
    std::uint8_t marker;
    QByteArrayView text;
};

[[noreturn]] void RaiseDamaged()
{
    throw EAbort(QStringLiteral("The image can't be made anonymous: its compressed pixels are damaged."));
}

// Among compressed pixels other bytes follow the mark, and some markers that only separate them.
qsizetype FindEndOfScan(QByteArrayView frame, qsizetype at)
{
    const auto isMarker = [](std::uint8_t code) {
        return code >= 0xC0 && code != 0xFF && !(code >= 0xD0 && code <= 0xD7);
    };
    for (at = frame.indexOf(kMark, at); at >= 0 && at + 1 < frame.size(); at = frame.indexOf(kMark, at + 1))
        if (isMarker(frame[at + 1]))
            return at;
    return frame.size();
}

// Some devices leave bytes between two segments, which decoders skip up to the next marker.
qsizetype FindNextMarker(QByteArrayView frame, qsizetype at)
{
    for (at = frame.indexOf(kMark, at); at >= 0 && at + 1 < frame.size(); at = frame.indexOf(kMark, at + 1))
        if (frame[at + 1] != 0)
            return at;
    return frame.size();
}

// A part of a tile tells its length, unless it is the last one.
qsizetype FindEndOfTile(QByteArrayView frame, qsizetype begin)
{
    constexpr qsizetype kLength = 6; // where it stands
    const qsizetype length =
        begin + 10 <= frame.size() ? qFromBigEndian<std::uint32_t>(frame.data() + begin + kLength) : 0;
    const qsizetype end = length > 0 ? begin + length : frame.indexOf("\xFF\xD9", begin);
    return end < 0 ? frame.size() : std::min(end, frame.size());
}

Segment SegmentAt(QByteArrayView frame, qsizetype at)
{
    const qsizetype text = at + 2 * kMarkerSize;
    const qsizetype size =
        text <= frame.size() ? qFromBigEndian<std::uint16_t>(frame.data() + at + kMarkerSize) : 0;
    if (size < kMarkerSize || text + size - kMarkerSize > frame.size())
        RaiseDamaged();
    return {std::uint8_t(frame[at + 1]), frame.sliced(text, size - kMarkerSize)};
}

// A picture that was cut off ends with the frame.
std::vector<Segment> SegmentsOf(QByteArrayView frame)
{
    std::vector<Segment> segments;
    const bool isJpeg2000 = IsJpeg2000(frame);
    bool hasPixels = false;
    qsizetype endOfTile = 0;
    for (qsizetype at = kMarkerSize; at + kMarkerSize <= frame.size();) {
        const auto code = std::uint8_t(frame[at + 1]);
        const bool isMarker = frame[at] == kMark && (isJpeg2000 || code != 0);
        const qsizetype next = isMarker || isJpeg2000 ? at : FindNextMarker(frame, at);
        if (!isMarker && next > at && next < frame.size()) {
            segments.push_back({marker::Comment, frame.sliced(at, next - at)});
            at = next;
            continue;
        }
        if (!isMarker) {
            if (!hasPixels)
                RaiseDamaged();
            segments.push_back({marker::End, frame.sliced(at)}); // the marker was forgotten
            return segments;
        }
        if (code == marker::End) {
            segments.push_back({code, frame.sliced(at + kMarkerSize)});
            return segments;
        }
        if (code == std::uint8_t(kMark)) { // a filler
            ++at;
        } else if (isJpeg2000 && code == marker::TileData) {
            if (endOfTile <= at)
                RaiseDamaged();
            at = endOfTile;
            hasPixels = true;
        } else {
            segments.push_back(SegmentAt(frame, at));
            if (isJpeg2000 && code == marker::Tile)
                endOfTile = FindEndOfTile(frame, at);
            at = segments.back().text.end() - frame.begin();
            if (!isJpeg2000 && code == marker::Scan) {
                at = FindEndOfScan(frame, at);
                hasPixels = true;
            }
        }
    }
    if (!hasPixels)
        RaiseDamaged();
    return segments;
}

// The file consists of boxes. Those that the picture doesn't need count as comments.
std::vector<Segment> SegmentsOfFile(QByteArrayView file)
{
    constexpr qsizetype kHeader = 8;      // length and kind
    constexpr qsizetype kLongHeader = 16; // with another length of 64 bits
    std::vector<Segment> segments;
    for (qsizetype at = 0; at + kHeader <= file.size();) {
        qsizetype header = kHeader;
        qsizetype length = qFromBigEndian<std::uint32_t>(file.data() + at);
        if (length == 1 && at + kLongHeader <= file.size()) {
            header = kLongHeader;
            length = qFromBigEndian<qint64>(file.data() + at + kHeader);
        } else if (length == 0) { // the last one needn't tell
            length = file.size() - at;
        }
        if (length < header || length > file.size() - at)
            RaiseDamaged();
        const QByteArrayView kind = file.sliced(at + 4, 4);
        const QByteArrayView content = file.sliced(at + header, length - header);
        if (kind == "jp2c")
            std::ranges::copy(SegmentsOf(content), std::back_inserter(segments));
        else if (kind != "jP  " && kind != "ftyp" && kind != "jp2h")
            segments.push_back({marker::Comment2000, content});
        at += length;
    }
    return segments;
}

// These tell how colours are to be read.
bool IsOfPicture(const Segment& segment)
{
    return (segment.marker == 0xE0 && segment.text.startsWith("JFIF"))
        || (segment.marker == 0xE8 && segment.text.startsWith("mrfx"))
        || (segment.marker == 0xEE && segment.text.startsWith("Adobe"));
}

bool IsNote(const Segment& segment, bool isJpeg2000)
{
    if (segment.marker == marker::End)
        return true;
    if (isJpeg2000)
        return segment.marker == marker::Comment2000;
    return segment.marker == marker::Comment
        || (segment.marker >= 0xE0 && segment.marker <= 0xEF && !IsOfPicture(segment));
}

std::vector<Segment> SegmentsOfFrame(QByteArrayView frame)
{
    return IsJpeg2000File(frame) ? SegmentsOfFile(frame) : SegmentsOf(frame);
}

QByteArray WithoutNotes(const QByteArray& frame)
{
    QByteArray clean = frame;
    for (const Segment& segment : SegmentsOfFrame(frame))
        if (IsNote(segment, !IsJpeg(frame)))
            std::memset(clean.data() + (segment.text.data() - frame.constData()), 0, segment.text.size());
    return clean;
}

// How many bits a sample of the compressed picture has.
int PrecisionOf(QByteArrayView frame)
{
    constexpr qsizetype kPlaceIn2000 = 36;
    for (const auto& [code, text] : SegmentsOfFrame(frame)) {
        if (!IsJpeg(frame)) {
            if (code == marker::Size && text.size() > kPlaceIn2000)
                return (text[kPlaceIn2000] & 0x7F) + 1;
            continue;
        }
        const bool isTable = code == 0xC4 || code == 0xC8 || code == 0xCC;
        const bool isFrame = (code >= 0xC0 && code <= 0xCF && !isTable) || code == 0xF7;
        if (isFrame && !text.isEmpty())
            return std::uint8_t(text[0]);
    }
    RaiseDamaged();
}

// A frame may lie in several fragments.
std::vector<std::vector<Fragment>> FramesOf(const QByteArray& value, std::size_t count)
{
    const std::vector<Fragment> fragments = FragmentsOf(value);
    const auto begins = [&](const Fragment& fragment) {
        const QByteArrayView bytes = QByteArrayView(value).sliced(fragment.begin, fragment.size);
        return fragments.size() == count || (count > 1 && (IsPicture(bytes) || IsRunLengths(bytes)));
    };
    std::vector<std::vector<Fragment>> frames;
    for (const Fragment& fragment : fragments) {
        if (frames.empty() || begins(fragment))
            frames.emplace_back();
        frames.back().push_back(fragment);
    }
    return frames;
}

std::size_t CountFrames(const TDataset& data)
{
    return std::max<std::int64_t>(data.GetInt(tag::NumberOfFrames, 1), 1);
}

QByteArray Join(const QByteArray& value, const std::vector<Fragment>& parts)
{
    QByteArray frame;
    for (const Fragment& part : parts)
        frame += QByteArrayView(value).sliced(part.begin, part.size);
    return frame;
}

// Where the grey value lies in a word that has room for more.
struct ValueBits
{
    int allocated;
    int stored;
    int high;
};

std::optional<ValueBits> FindSpareBits(const TDataset& data)
{
    const auto allocated = int(data.GetInt(tag::BitsAllocated));
    const auto stored = int(data.GetInt(tag::BitsStored));
    const auto high = data.Find(tag::HighBit) ? int(data.GetInt(tag::HighBit)) : stored - 1;
    const bool hasSpareBits = (allocated == 8 || allocated == 16) && stored > 0 && stored < allocated
        && high >= stored - 1 && high < allocated;
    return hasSpareBits ? std::optional(ValueBits{allocated, stored, high}) : std::nullopt;
}

// Changes the bytes of one part of the run lengths: each holds the same byte of all samples of one colour.
// What lies behind the last pixel is blanked.
template <class CleanByte> void CleanRuns(std::span<char> part, std::int64_t pixels, CleanByte cleanByte)
{
    std::size_t at = 0;
    while (pixels > 0 && at < part.size()) {
        const int head = std::int8_t(part[at++]);
        if (head == -128)
            continue; // stands for nothing
        const bool isRepeated = head < 0;
        const std::int64_t length = isRepeated ? 1 - head : 1 + head;
        const std::size_t stored =
            std::min<std::size_t>(isRepeated ? 1 : std::size_t(std::min(length, pixels)), part.size() - at);
        for (char& byte : part.subspan(at, stored))
            byte = cleanByte(byte);
        at += stored;
        pixels -= length;
    }
    std::ranges::fill(part.subspan(at), '\0');
}

// The byte without the bits that belong to no grey value. Its place counts from the lowest one of the word.
std::uint8_t CleanByteOfWord(std::uint8_t byte, int place, const ValueBits& bits, const TDataset& data)
{
    const int shift = 8 * place;
    const std::uint32_t mask = ((1u << bits.stored) - 1) << (bits.high + 1 - bits.stored);
    const std::uint32_t above = ~((1u << (bits.high + 1)) - 1);
    const auto padding = std::uint32_t(data.GetInt(tag::PixelPaddingValue));
    if (byte == std::uint8_t(padding >> shift))
        return byte; // may lie outside of what an image can hold
    const bool isNegative =
        data.GetInt(tag::PixelRepresentation) == 1 && (std::uint32_t{byte} << shift & 1u << bits.high) != 0;
    return std::uint8_t((byte & mask >> shift) | (isNegative ? above >> shift : 0));
}

QByteArray CleanRunLengths(const QByteArray& frame, const TDataset& data)
{
    const auto count = int(NumberAt(frame, 0));
    const int bytes = std::max(int(data.GetInt(tag::BitsAllocated)) / 8, 1);
    const std::int64_t pixels = data.GetInt(tag::Rows) * data.GetInt(tag::Columns);
    const std::optional<ValueBits> bits = FindSpareBits(data);
    QByteArray clean = frame;
    std::fill(clean.begin() + 4 * (count + 1), clean.begin() + kRunsHeader, '\0');
    for (int i = 0; i < count; ++i) {
        const qsizetype begin = NumberAt(frame, 4 * (i + 1));
        const qsizetype end = i + 1 < count ? qsizetype(NumberAt(frame, 4 * (i + 2))) : frame.size();
        if (begin > end || end > frame.size())
            RaiseDamaged();
        std::array<char, 256> cleanBytes;
        for (int byte = 0; byte < 256; ++byte)
            cleanBytes[byte] =
                char(bits ? CleanByteOfWord(std::uint8_t(byte), bytes - 1 - i % bytes, *bits, data) : byte);
        CleanRuns(std::span(clean.data() + begin, end - begin), pixels,
            [&](char byte) { return cleanBytes[std::uint8_t(byte)]; });
    }
    return clean;
}

// The frame without what lies beside its pixels.
QByteArray CleanFrame(const QByteArray& frame, const TDataset& data)
{
    if (IsPicture(frame))
        return WithoutNotes(frame);
    if (IsRunLengths(frame))
        return CleanRunLengths(frame, data);
    if (frame.isEmpty() || IsBzipFrame(BytesOf(frame)))
        return frame; // holds nothing but pixels
    throw ENeverAnonymous(QStringLiteral("A video can't be made anonymous."));
}

// Answers whether there was something.
bool CleanFrames(QByteArray& value, const TDataset& data)
{
    bool isChanged = false;
    for (const std::vector<Fragment>& parts : FramesOf(value, CountFrames(data))) {
        const QByteArray frame = Join(value, parts);
        const QByteArray clean = CleanFrame(frame, data);
        isChanged |= clean != frame;
        const char* source = clean.constData();
        for (const Fragment& part : parts) {
            std::memcpy(value.data() + part.begin, source, part.size);
            source += part.size;
        }
    }
    return isChanged;
}

// Answers whether there was something.
template <class Word>
bool CleanWords(QByteArray& value, int stored, int high, bool isSigned, std::int64_t padding)
{
    const int low = high + 1 - stored;
    const auto mask = Word(((1u << stored) - 1) << low);
    const auto sign = Word(1u << high);
    const auto above = Word(~((1u << (high + 1)) - 1));
    bool isChanged = false;
    for (qsizetype i = 0; i + qsizetype(sizeof(Word)) <= value.size(); i += sizeof(Word)) {
        const auto word = qFromLittleEndian<Word>(value.constData() + i);
        if (word == Word(padding)) // may lie outside of what an image can hold, so that nothing is like it
            continue;
        Word clean = word & mask;
        if (isSigned && (word & sign))
            clean |= above; // for those who read the whole word as a number
        isChanged |= clean != word;
        qToLittleEndian<Word>(clean, value.data() + i);
    }
    return isChanged;
}

// How many bytes all pixels take when they aren't compressed; 0 when the image doesn't tell.
std::int64_t SizeOfPixels(const TDataset& data)
{
    const std::int64_t samples = data.GetInt(tag::Rows) * data.GetInt(tag::Columns)
        * data.GetInt(tag::SamplesPerPixel, 1) * std::int64_t(CountFrames(data));
    return (samples * data.GetInt(tag::BitsAllocated) + 7) / 8;
}

}

bool MayHideInCompression(const TDataset& data)
{
    const TElement* const pixels = data.Find(tag::PixelData);
    const std::optional<ValueBits> bits = FindSpareBits(data);
    if (!pixels || !pixels->IsEncapsulated() || !bits)
        return false;
    const QByteArray& value = pixels->GetRawData();
    return std::ranges::any_of(FramesOf(value, CountFrames(data)), [&](const std::vector<Fragment>& parts) {
        const QByteArray frame = Join(value, parts);
        return IsBzipFrame(BytesOf(frame)) || (IsPicture(frame) && PrecisionOf(frame) > bits->stored);
    });
}

bool RemovePixelSecrets(TDataset& data)
{
    TElement* const pixels = data.Find(tag::PixelData);
    if (!pixels)
        return false;
    const std::optional<ValueBits> bits = FindSpareBits(data);
    const std::int64_t size = SizeOfPixels(data);
    const bool hasMore = size > 0 && std::int64_t(pixels->GetValueLength()) > size;
    if (!pixels->IsEncapsulated() && !bits && !hasMore)
        return false;
    QByteArray value = pixels->GetRawData();
    bool isChanged = false;
    if (pixels->IsEncapsulated()) {
        isChanged = CleanFrames(value, data);
    } else {
        const bool isSigned = data.GetInt(tag::PixelRepresentation) == 1;
        const std::int64_t padding = data.GetInt(tag::PixelPaddingValue);
        if (hasMore) {
            const auto isBlank = [](char byte) { return byte == 0; };
            isChanged = !std::all_of(value.cbegin() + size, value.cend(), isBlank);
            std::fill(value.begin() + size, value.end(), '\0');
        }
        if (bits)
            isChanged |= bits->allocated == 8
                ? CleanWords<std::uint8_t>(value, bits->stored, bits->high, isSigned, padding)
                : CleanWords<std::uint16_t>(value, bits->stored, bits->high, isSigned, padding);
    }
    if (isChanged)
        pixels->SetRawData(std::move(value));
    return isChanged;
}
