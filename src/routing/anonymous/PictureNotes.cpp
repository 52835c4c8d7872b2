#include "routing/anonymous/PictureNotes.h"

#include <QtEndian>

#include <cstring>
#include <optional>

namespace {

// Fillers may stand before any marker of a JPEG stream, also before the first one.
QByteArrayView WithoutFillers(QByteArrayView frame)
{
    while (frame.startsWith("\xFF\xFF"))
        frame = frame.sliced(1);
    return frame;
}

bool IsJpeg(QByteArrayView frame)
{
    return WithoutFillers(frame).startsWith("\xFF\xD8\xFF");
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

// A marker begins with this byte, in JPEG and in JPEG 2000.
constexpr char kMark = '\xFF';
constexpr qsizetype kMarkerSize = 2;

namespace marker {
constexpr std::uint8_t End = 0xD9; // of the picture, in both formats
// JPEG
constexpr std::uint8_t FirstOfPicture = 0xC0;
constexpr std::uint8_t Scan = 0xDA;
constexpr std::uint8_t LineCount = 0xDC;
constexpr std::uint8_t RestartInterval = 0xDD;
constexpr std::uint8_t LastOfPicture = 0xDF;
constexpr std::uint8_t LosslessFrame = 0xF7; // of JPEG-LS, as the next one
constexpr std::uint8_t LosslessValues = 0xF8;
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

// Among compressed pixels the first byte of a marker occurs, too, and there are markers that only separate
// them.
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
    constexpr qsizetype kLength = 6; // where the length stands
    const qsizetype length =
        begin + 10 <= frame.size() ? qFromBigEndian<std::uint32_t>(frame.data() + begin + kLength) : 0;
    const qsizetype end = length > 0 ? begin + length : frame.indexOf("\xFF\xD9", begin);
    return end < 0 ? frame.size() : std::min(end, frame.size());
}

// Nothing for one that is cut off.
std::optional<Segment> SegmentAt(QByteArrayView frame, qsizetype at)
{
    const qsizetype text = at + 2 * kMarkerSize;
    const qsizetype size =
        text <= frame.size() ? qFromBigEndian<std::uint16_t>(frame.data() + at + kMarkerSize) : 0;
    if (size < kMarkerSize || text + size - kMarkerSize > frame.size())
        return {};
    return Segment{std::uint8_t(frame[at + 1]), frame.sliced(text, size - kMarkerSize)};
}

// A picture that was cut off ends with the frame.
std::vector<Segment> SegmentsOf(QByteArrayView frame)
{
    std::vector<Segment> segments;
    const bool isJpeg2000 = IsJpeg2000(frame);
    bool hasPixels = false;
    qsizetype endOfTile = 0;
    const auto endAt = [&](qsizetype place) { // the marker of the end is missing
        if (!hasPixels)
            RaiseDamagedFrame();
        segments.push_back({marker::End, frame.sliced(place)});
        return segments;
    };
    for (qsizetype at = kMarkerSize; at + kMarkerSize <= frame.size();) {
        const auto code = std::uint8_t(frame[at + 1]);
        const bool isMarker = frame[at] == kMark && (isJpeg2000 || code != 0);
        const qsizetype next = isMarker || isJpeg2000 ? at : FindNextMarker(frame, at);
        if (!isMarker && next > at && next < frame.size()) {
            segments.push_back({marker::Comment, frame.sliced(at, next - at)});
            at = next;
            continue;
        }
        if (!isMarker)
            return endAt(at);
        if (code == marker::End) {
            segments.push_back({code, frame.sliced(at + kMarkerSize)});
            return segments;
        }
        if (code == std::uint8_t(kMark)) { // a filler
            ++at;
        } else if (isJpeg2000 && code == marker::TileData) {
            if (endOfTile <= at)
                RaiseDamagedFrame();
            at = endOfTile;
            hasPixels = true;
        } else {
            const std::optional<Segment> segment = SegmentAt(frame, at);
            if (!segment)
                return endAt(at);
            segments.push_back(*segment);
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
        RaiseDamagedFrame();
    return segments;
}

// The file consists of boxes. Those that the picture doesn't need count as comments.
std::vector<Segment> SegmentsOfFile(QByteArrayView file)
{
    constexpr qsizetype kHeader = 8;      // length and kind
    constexpr qsizetype kLongHeader = 16; // with a second length of 64 bits
    static constexpr const char* kOfPicture[] = {
        "jP  ", "ftyp", "ihdr", "bpcc", "colr", "pclr", "cmap", "cdef", "res "};
    std::vector<Segment> segments;
    for (qsizetype at = 0; at + kHeader <= file.size();) {
        qsizetype header = kHeader;
        qsizetype length = qFromBigEndian<std::uint32_t>(file.data() + at);
        if (length == 1 && at + kLongHeader <= file.size()) {
            header = kLongHeader;
            length = qFromBigEndian<qint64>(file.data() + at + kHeader);
        } else if (length == 0) { // the last box needn't tell its length
            length = file.size() - at;
        }
        if (length < header || length > file.size() - at)
            RaiseDamagedFrame();
        const QByteArrayView kind = file.sliced(at + 4, 4);
        const QByteArrayView content = file.sliced(at + header, length - header);
        if (kind == "jp2c")
            std::ranges::copy(SegmentsOf(content), std::back_inserter(segments));
        else if (kind == "jp2h") // holds further boxes
            std::ranges::copy(SegmentsOfFile(content), std::back_inserter(segments));
        else if (std::ranges::none_of(kOfPicture, [&](const char* needed) { return kind == needed; }))
            segments.push_back({marker::Comment2000, content});
        at += length;
    }
    return segments;
}

// How many bytes of a segment a decoder of JPEG needs.
qsizetype NeededSize(const Segment& segment)
{
    // Notes of programs that tell how colours are to be read.
    static constexpr struct
    {
        std::uint8_t code;
        const char* name;
        int size;
    } kOfColours[] = {{0xE0, "JFIF", 12}, {0xE8, "mrfx", 5}, {0xEE, "Adobe", 12}};
    const auto& [code, text] = segment;
    for (const auto& note : kOfColours)
        if (code == note.code && text.startsWith(note.name))
            return note.size;
    if (code == marker::LineCount || code == marker::RestartInterval)
        return 2;
    const bool isOfPicture = code >= marker::FirstOfPicture && code <= marker::LastOfPicture;
    return (isOfPicture && code != marker::End) || code == marker::LosslessFrame
            || code == marker::LosslessValues
        ? text.size()
        : 0;
}

qsizetype NeededSize2000(const Segment& segment)
{
    const std::uint8_t code = segment.marker;
    const bool isOfPicture = (code >= 0x50 && code < marker::Comment2000)
        || (code >= 0x72 && code <= 0x79) // of pictures with many components
        || code == marker::Tile;
    return isOfPicture ? segment.text.size() : 0;
}

std::vector<Segment> SegmentsOfFrame(QByteArrayView frame)
{
    return IsJpeg2000File(frame) ? SegmentsOfFile(frame) : SegmentsOf(WithoutFillers(frame));
}

}

bool IsPicture(QByteArrayView frame)
{
    return IsJpeg(frame) || IsJpeg2000(frame) || IsJpeg2000File(frame);
}

QByteArray WithoutNotes(const QByteArray& frame)
{
    QByteArray clean = frame;
    for (const Segment& segment : SegmentsOfFrame(frame)) {
        const qsizetype needed = IsJpeg(frame) ? NeededSize(segment) : NeededSize2000(segment);
        const QByteArrayView rest = segment.text.sliced(std::min(needed, segment.text.size()));
        std::memset(clean.data() + (rest.data() - frame.constData()), 0, rest.size());
    }
    return clean;
}

QByteArray EmptyPicture(const QByteArray& frame)
{
    const QByteArrayView picture = WithoutFillers(frame);
    const qsizetype start = IsJpeg(frame) ? 3 : IsJpeg2000(frame) ? 4 : IsJpeg2000File(frame) ? 6 : 0;
    const qsizetype kept = std::min(frame.size() - picture.size() + start, frame.size());
    return frame.first(kept) + QByteArray(frame.size() - kept, '\0');
}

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
        const bool isFrame =
            (code >= marker::FirstOfPicture && code <= 0xCF && !isTable) || code == marker::LosslessFrame;
        if (isFrame && !text.isEmpty())
            return std::uint8_t(text[0]);
    }
    RaiseDamagedFrame();
}

void RaiseDamagedFrame()
{
    throw EDamagedFrame(
        QStringLiteral("The image can't be made anonymous: its compressed pixels are damaged."));
}
