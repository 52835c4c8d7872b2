#include "routing/anonymous/PixelSecrets.h"

#include "platform/Exception.h"

#include <QtEndian>

#include <cstring>
#include <span>

namespace {

constexpr qsizetype kItemHeader = 8;
constexpr std::uint8_t kMark = 0xFF; // begins each marker of JPEG and of JPEG 2000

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

// These tell how colours are to be read.
bool IsOfPicture(std::uint8_t marker, QByteArrayView text)
{
    return (marker == 0xE0 && text.startsWith("JFIF")) || (marker == 0xE8 && text.startsWith("mrfx"))
        || (marker == 0xEE && text.startsWith("Adobe"));
}

bool IsNote(std::uint8_t marker, QByteArrayView text, bool isJpeg2000)
{
    if (isJpeg2000)
        return marker == 0x64;
    return marker == 0xFE || (marker >= 0xE0 && marker <= 0xEF && !IsOfPicture(marker, text));
}

// All that comes before the first compressed pixels.
void BlankNotes(QByteArray& frame)
{
    constexpr qsizetype kMarker = 2;
    const bool isJpeg2000 = IsJpeg2000(frame);
    const std::uint8_t pixels = isJpeg2000 ? 0x90 : 0xDA;
    for (qsizetype at = kMarker; at + 2 * kMarker <= frame.size();) {
        const auto marker = std::uint8_t(frame[at + 1]);
        if (std::uint8_t(frame[at]) != kMark)
            break;
        if (marker == pixels)
            return;
        if (marker == kMark) { // a filler
            ++at;
            continue;
        }
        const qsizetype size = qFromBigEndian<std::uint16_t>(frame.constData() + at + kMarker);
        const qsizetype text = at + 2 * kMarker;
        const qsizetype end = at + kMarker + size;
        if (size < 2 || end > frame.size())
            break;
        if (IsNote(marker, QByteArrayView(frame).sliced(text, end - text), isJpeg2000))
            std::memset(frame.data() + text, 0, end - text);
        at = end;
    }
    throw EAbort(QStringLiteral("The image can't be made anonymous: its compressed pixels are damaged."));
}

// A frame may lie in several fragments.
void CleanFrames(QByteArray& value)
{
    const std::vector<Fragment> fragments = FragmentsOf(value);
    const auto begins = [&](const Fragment& fragment) {
        const QByteArrayView bytes = QByteArrayView(value).sliced(fragment.begin, fragment.size);
        return IsJpeg(bytes) || IsJpeg2000(bytes);
    };
    for (std::size_t first = 0; first < fragments.size();) {
        std::size_t last = first + 1;
        while (last < fragments.size() && !begins(fragments[last]))
            ++last;
        const std::span parts(fragments.begin() + first, last - first);
        first = last;
        if (!begins(parts.front()))
            continue; // run lengths and the like hold nothing but pixels
        QByteArray frame;
        for (const Fragment& part : parts)
            frame += value.sliced(part.begin, part.size);
        BlankNotes(frame);
        const char* source = frame.constData();
        for (const Fragment& part : parts) {
            std::memcpy(value.data() + part.begin, source, part.size);
            source += part.size;
        }
    }
}

template <class Word>
void CleanWords(QByteArray& value, int stored, int high, bool isSigned, std::int64_t padding)
{
    const int low = high + 1 - stored;
    const auto mask = Word(((1u << stored) - 1) << low);
    const auto sign = Word(1u << high);
    const auto above = Word(~((1u << (high + 1)) - 1));
    for (qsizetype i = 0; i + qsizetype(sizeof(Word)) <= value.size(); i += sizeof(Word)) {
        const auto word = qFromLittleEndian<Word>(value.constData() + i);
        if (word == Word(padding)) // may lie outside of what an image can hold, so that nothing is like it
            continue;
        Word clean = word & mask;
        if (isSigned && (word & sign))
            clean |= above; // for those who read the whole word as a number
        qToLittleEndian<Word>(clean, value.data() + i);
    }
}

}

void RemovePixelSecrets(TDataset& data)
{
    TElement* const pixels = data.Find(tag::PixelData);
    if (!pixels)
        return;
    const auto allocated = int(data.GetInt(tag::BitsAllocated));
    const auto stored = int(data.GetInt(tag::BitsStored));
    const auto high = data.Find(tag::HighBit) ? int(data.GetInt(tag::HighBit)) : stored - 1;
    const bool hasSpareBits = (allocated == 8 || allocated == 16) && stored > 0 && stored < allocated
        && high >= stored - 1 && high < allocated;
    if (!pixels->IsEncapsulated() && !hasSpareBits)
        return;
    QByteArray value = pixels->GetRawData();
    if (pixels->IsEncapsulated()) {
        CleanFrames(value);
    } else {
        const bool isSigned = data.GetInt(tag::PixelRepresentation) == 1;
        const std::int64_t padding = data.GetInt(tag::PixelPaddingValue);
        allocated == 8 ? CleanWords<std::uint8_t>(value, stored, high, isSigned, padding)
                       : CleanWords<std::uint16_t>(value, stored, high, isSigned, padding);
    }
    pixels->SetRawData(std::move(value));
}
