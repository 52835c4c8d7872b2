/*
 * Adds up the stored pixel values in a part of an image. A region is a bounding rectangle and a
 * function that cuts it with a horizontal line. SumValues runs through the rows, has each cut at
 * the height of its pixel middles and gives the words between each pair of crossings to WordSums.
 * That class counts in raw words, and Result turns the sums back into signed values at the end.
 */
#include "filters/measurements/RegionValues.h"

#include "interfaces/DataItem.h"

#include <QPolygonF>

namespace {

constexpr int kSignedOffset = 32768; // signed values are kept raised by it

using Words = std::span<const std::uint16_t>;

// Adds up words as the buffer holds them.
class WordSums
{
public:
    explicit WordSums(std::optional<PixelRange> padding)
        : m_padding(padding)
    {
    }

    // Blocks of a fixed length are worked on many words at a time, and their sums fit into 32 bits.
    void Add(Words words)
    {
        // 1024 words of at most 65535 add up to 67107840, far below the limit of 32 bits.
        constexpr std::size_t kBlock = 1024;
        for (; words.size() >= kBlock; words = words.subspan(kBlock))
            AddBlock(words.first<kBlock>());
        // The rest is shorter than a block and may be empty.
        AddBlock(words);
    }

    // Takes the offset out of the finished sums instead of out of each word. The squares follow
    // from (w - o)² = w² - 2ow + o². The unsigned steps may wrap below 0, but the end result is
    // right: words 32763 and 32773 with offset 32768 stand for -5 and 5 and give sum 0 and squares
    // 50.
    ValueSums Result(int offset) const
    {
        const std::int64_t sum = static_cast<std::int64_t>(m_sum);
        ValueSums result{.count = m_count, .sum = sum - m_count * offset};
        result.range = {m_lowest - offset, m_highest - offset};
        result.squares =
            m_squares - std::uint64_t(2) * offset * m_sum + std::uint64_t(m_count) * offset * offset;
        return result;
    }

private:
    template <class Block> void AddBlock(Block words)
    {
        if (m_padding)
            AddValues(words,
                [low = std::uint16_t(m_padding->minimum),
                    width = std::uint16_t(m_padding->maximum - m_padding->minimum)](
                    std::uint16_t word) { return std::uint16_t(word - low) > width; });
        else
            AddValues(words, [](std::uint16_t) { return true; });
    }
    template <class Block, class Counts> void AddValues(Block words, Counts counts)
    {
        std::uint16_t lowest = m_lowest;
        std::uint16_t highest = m_highest;
        std::uint32_t count = 0;
        std::uint32_t sum = 0;
        std::uint64_t squares = 0;
        for (std::size_t i = 0; i < words.size(); ++i) {
            const std::uint16_t word = words[i];
            const bool isCounted = counts(word);
            // A skipped word takes part as a value that changes nothing: 0 for the sums and the
            // maximum, 0xFFFF for the minimum. This spares the loop a branch.
            const std::uint32_t value = isCounted ? word : 0;
            lowest = std::min(lowest, isCounted ? word : std::uint16_t(0xFFFF));
            highest = std::max(highest, std::uint16_t(value));
            count += isCounted;
            sum += value;
            // The square of 65535 still fits into 32 bits; only the total needs 64.
            squares += value * value;
        }
        m_lowest = lowest;
        m_highest = highest;
        m_count += count;
        m_sum += sum;
        m_squares += squares;
    }

    const std::optional<PixelRange> m_padding;
    std::uint16_t m_lowest = 0xFFFF;
    std::uint16_t m_highest = 0;
    std::int64_t m_count = 0;
    std::uint64_t m_sum = 0;
    std::uint64_t m_squares = 0;
};

// The first pixel whose middle lies at the place or behind it.
int PixelFrom(double place, int count)
{
    // Pixel 2 has its middle at 2.5, so 2.5 gives 2 and 2.6 gives 3. Used for both ends, with the
    // second one excluded, it never counts a pixel twice where two regions meet. Clamping comes
    // before the cast, so far places can't overflow.
    return static_cast<int>(std::clamp(std::ceil(place - 0.5), 0.0, double(count)));
}

// Padding as raw words. A range wholly outside 16 bits can't match a word and is dropped; one
// partly outside is cut, as WordSums keeps its ends in 16 bits.
std::optional<PixelRange> PaddingWords(const IImageItem& image, int frame, int offset)
{
    const auto padding = image.GetFrameFacts(frame).padding;
    if (!padding || padding->maximum + offset < 0 || padding->minimum + offset > 0xFFFF)
        return {};
    return PixelRange{std::max(padding->minimum + offset, 0), std::min(padding->maximum + offset, 0xFFFF)};
}

}

// Needs a count above 0.
double ValueSums::Mean() const
{
    return static_cast<double>(sum) / static_cast<double>(count);
}

double ValueSums::Deviation() const
{
    if (count < 2)
        return 0;
    const auto total = static_cast<long double>(sum);
    // Rounding can bring the difference of these large numbers slightly below 0, hence the maximum
    // before the root. For -5 and 5 it is 50, and the deviation is the root of 50 / 1.
    const long double away = static_cast<long double>(squares) - total * total / count;
    return std::sqrt(static_cast<double>(std::max(away, 0.0L) / (count - 1)));
}

ImageRegion PolygonRegion(const QPolygonF& polygon)
{
    const auto cut = [polygon](double y, std::vector<double>& crossings) {
        for (qsizetype i = 0; i < polygon.size(); ++i) {
            const QPointF a = polygon[i];
            const QPointF b = polygon[(i + 1) % polygon.size()];
            // A corner exactly on the line counts as above it for both its edges, so crossings
            // come in pairs. Horizontal edges never pass, which also rules out a division by 0.
            if ((a.y() <= y) != (b.y() <= y))
                crossings.push_back(a.x() + (y - a.y()) / (b.y() - a.y()) * (b.x() - a.x()));
        }
        std::ranges::sort(crossings);
    };
    return {polygon.boundingRect(), cut};
}

ImageRegion EllipseRegion(QPointF centre, QSizeF radii)
{
    const auto cut = [=](double y, std::vector<double>& crossings) {
        const double height = (y - centre.y()) / radii.height();
        if (std::abs(height) >= 1)
            return;
        const double half = radii.width() * std::sqrt(1 - height * height);
        crossings = {centre.x() - half, centre.x() + half};
    };
    const QPointF reach(radii.width(), radii.height());
    return {QRectF(centre - reach, centre + reach), cut};
}

std::optional<ValueSums> SumValues(IImageItem& image, int frame, const ImageRegion& region)
{
    const auto buffer = image.GetImageBuffer(frame);
    if (!buffer || buffer->GetBytesPerPixel() != 2)
        return {};
    const int offset = image.GetPixelDescription().isSigned ? kSignedOffset : 0;
    WordSums sums(PaddingWords(image, frame, offset));
    // Held until the last row is read, so that the words don't change meanwhile.
    const ReadGuard guard(buffer->GetSync());
    const int width = buffer->GetWidth();
    const int end = PixelFrom(region.bounds.bottom(), buffer->GetHeight());
    std::vector<double> crossings;
    for (int y = PixelFrom(region.bounds.top(), buffer->GetHeight()); y < end; ++y) {
        crossings.clear();
        region.cut(y + 0.5, crossings);
        const Words row = buffer->GetWords(y);
        for (std::size_t i = 1; i < crossings.size(); i += 2) {
            const int first = PixelFrom(crossings[i - 1], width);
            // Crossings at 2.2 and 5.7 give the pixels 2 to 5. They must be sorted, or the length
            // would be negative.
            sums.Add(row.subspan(first, PixelFrom(crossings[i], width) - first));
        }
    }
    return sums.Result(offset);
}
