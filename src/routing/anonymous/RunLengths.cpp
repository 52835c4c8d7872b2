#include "routing/anonymous/RunLengths.h"

#include "routing/anonymous/PictureNotes.h"

#include <QtEndian>

#include <algorithm>
#include <vector>

namespace {

// The frame begins with the number of its parts, and where each of those begins.
constexpr qsizetype kHeader = 64;
constexpr int kMostParts = 15;

std::uint32_t NumberAt(QByteArrayView frame, int index)
{
    return qFromLittleEndian<std::uint32_t>(frame.data() + 4 * index);
}

// Pixels that follow each other. Each has a byte of its own, or all share one.
struct Run
{
    std::span<char> bytes;
    std::int64_t pixels;
    bool isShared;
};

// A part holds the same byte of all samples of one colour. What lies behind the last pixel is blanked.
std::vector<Run> TakeRuns(std::span<char> part, std::int64_t pixels)
{
    std::vector<Run> runs;
    std::size_t at = 0;
    while (pixels > 0 && at < part.size()) {
        const int head = std::int8_t(part[at++]);
        if (head == -128)
            continue; // this head stands for no pixels
        const bool isShared = head < 0;
        const std::int64_t length = std::min<std::int64_t>(isShared ? 1 - head : 1 + head, pixels);
        const std::size_t size = std::min(isShared ? 1 : std::size_t(length), part.size() - at);
        if (size == 0) // the part was cut off
            break;
        runs.push_back({part.subspan(at, size), isShared ? length : std::int64_t(size), isShared});
        at += size;
        pixels -= length;
    }
    std::ranges::fill(part.subspan(at), '\0');
    return runs;
}

std::int64_t CountPixels(const std::vector<Run>& runs)
{
    std::int64_t count = 0;
    for (const Run& run : runs)
        count += run.pixels;
    return count;
}

void AddTo(std::vector<std::uint32_t>& samples, const std::vector<Run>& runs, int shift)
{
    auto sample = samples.begin();
    for (const Run& run : runs)
        for (std::int64_t i = 0; i < run.pixels; ++i)
            *sample++ |= std::uint32_t(std::uint8_t(run.bytes[run.isShared ? 0 : i])) << shift;
}

void Replace(const std::vector<Run>& runs, const std::vector<std::uint32_t>& samples, int shift)
{
    auto sample = samples.begin();
    for (const Run& run : runs)
        for (std::int64_t i = 0; i < run.pixels; ++i) {
            const char byte = char(*sample++ >> shift);
            char& target = run.bytes[run.isShared ? 0 : i];
            if (run.isShared && i > 0 && target != byte) // pixels that share a byte would need several
                throw EAbort(
                    QStringLiteral("The image can't be made anonymous: its letters can't be taken out "
                                   "of its run lengths."));
            target = byte;
        }
}

}

bool IsRunLengths(QByteArrayView frame)
{
    if (frame.size() < kHeader)
        return false;
    const std::uint32_t count = NumberAt(frame, 0);
    return count >= 1 && count <= kMostParts && NumberAt(frame, 1) == kHeader;
}

QByteArray CleanRunLengths(const QByteArray& frame, PixelDescription layout, const SpecialWords& special)
{
    const int count = int(NumberAt(frame, 0));
    QByteArray clean = frame;
    std::fill(clean.begin() + 4 * (count + 1), clean.begin() + kHeader, '\0');
    std::vector<std::vector<Run>> parts;
    for (int i = 1; i <= count; ++i) {
        const qsizetype begin = NumberAt(frame, i);
        const qsizetype end = i < count ? qsizetype(NumberAt(frame, i + 1)) : frame.size();
        if (begin > end || end > frame.size())
            RaiseDamagedFrame();
        parts.push_back(TakeRuns(std::span(clean.data() + begin, end - begin), layout.PixelCount()));
    }

    const int bytes =
        count / std::max(layout.samplesPerPixel, 1); // counted: some headers announce more than there are
    layout.bitsAllocated = 8 * bytes;
    layout.planarConfiguration = 1;
    const std::optional<SpareBits> spareBits = SpareBits::Find(layout, special);
    for (int first = 0; spareBits && first + bytes <= count; first += bytes) {
        const auto shift = [&](int part) {
            return 8 * (first + bytes - 1 - part);
        };                     // the highest byte is first
        std::int64_t size = 0; // pixels that are there: the header may announce more
        for (int part = first; part < first + bytes; ++part)
            size = std::max(size, CountPixels(parts[part]));
        std::vector<std::uint32_t> samples(size);
        for (int part = first; part < first + bytes; ++part)
            AddTo(samples, parts[part], shift(part));
        if (!spareBits->Clean(std::span(samples)))
            continue;
        for (int part = first; part < first + bytes; ++part)
            Replace(parts[part], samples, shift(part));
    }
    return clean;
}
