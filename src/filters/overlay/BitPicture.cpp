#include "filters/overlay/BitPicture.h"

#include "platform/ParallelRows.h"

#include <bit>
#include <cmath>

namespace {

struct Span
{
    int begin = 0;
    int end = 0;

    bool IsEmpty() const { return end <= begin; }
};

// Where the pixels of one side lie on the screen, which counts them from there in steps that may be negative.
// A pixel has all screen pixels whose middle it covers, else the one that its own middle lies in.
std::vector<Span> PlacePixels(int count, double first, double step, int screenLength)
{
    std::vector<Span> spans(count);
    for (int i = 0; i < count; ++i) {
        const auto [low, high] = std::minmax({first + i * step, first + (i + 1) * step});
        // A middle right between two pixels belongs to the later one, as in the image.
        const auto firstMiddle = [&](double edge) {
            return step > 0 ? std::ceil(edge - 0.5) : std::floor(edge + 0.5);
        };
        double begin = firstMiddle(low);
        double end = firstMiddle(high);
        if (begin == end) {
            begin = std::floor((low + high) / 2);
            end = begin + 1;
        }
        const double length = screenLength;
        spans[i] = {
            static_cast<int>(std::clamp(begin, 0.0, length)), static_cast<int>(std::clamp(end, 0.0, length))};
    }
    return spans;
}

// The pixels that lie on each pixel of the screen.
std::vector<Span> Inverted(const std::vector<Span>& places, int screenLength)
{
    std::vector<Span> pixels(screenLength);
    for (int i = 0; i < std::ssize(places); ++i)
        for (int place = places[i].begin; place < places[i].end; ++place) {
            Span& there = pixels[place];
            there = there.IsEmpty() ? Span{i, i + 1} : Span{there.begin, i + 1};
        }
    return pixels;
}

// Calls work(begin, end) for each row of set bits.
template <class Work> void ForRuns(std::span<const BitPicture::Word> words, Work work)
{
    for (int start = 0; BitPicture::Word word : words) {
        while (word) {
            const int begin = std::countr_zero(word);
            const int length = std::countr_one(word >> begin);
            work(start + begin, start + begin + length);
            word = begin + length < 64 ? word & ~BitPicture::Word{0} << (begin + length) : 0;
        }
        start += 64;
    }
}

}

BitPicture::BitPicture(QSize size)
    : m_size(size)
    , m_wordsPerRow((size.width() + kWordBits - 1) / kWordBits)
    , m_words(m_wordsPerRow * size.height())
{
}

BitPicture::BitPicture(QSize size, QByteArrayView bytes, std::int64_t firstBit)
    : BitPicture(size)
{
    const auto byteAt = [&](std::int64_t index) {
        return index < bytes.size() ? static_cast<std::uint8_t>(bytes[index]) : 0;
    };
    // Rows begin anywhere in a byte: each byte of a row has bits of two.
    for (int row = 0; row < size.height(); ++row) {
        const std::int64_t start = firstBit + std::int64_t{row} * size.width();
        const int shift = static_cast<int>(start % 8);
        for (int column = 0; column < size.width(); column += 8) {
            const std::int64_t index = (start + column) / 8;
            Word bits = (byteAt(index) | byteAt(index + 1) << 8) >> shift & 0xFF;
            if (const int left = size.width() - column; left < 8)
                bits &= (1 << left) - 1;
            m_words[row * m_wordsPerRow + column / kWordBits] |= bits << column % kWordBits;
        }
    }
}

void BitPicture::Draw(QImage& screen, const TTransformInfo& transform, QPoint place) const
{
    const bool swapsAxes = transform.GetOrientation().SwapsAxes();
    const QPointF origin = transform.ImageToScreen(place);
    const QPointF nextColumn = transform.ImageToScreenDirection({1, 0});
    const QPointF nextRow = transform.ImageToScreenDirection({0, 1});
    // The rows lie along the lines of the screen, or across them.
    const auto columns = swapsAxes ? PlacePixels(m_size.width(), origin.y(), nextColumn.y(), screen.height())
                                   : PlacePixels(m_size.width(), origin.x(), nextColumn.x(), screen.width());
    const int lineCount = swapsAxes ? screen.width() : screen.height();
    const auto lines = Inverted(swapsAxes ? PlacePixels(m_size.height(), origin.x(), nextRow.x(), lineCount)
                                          : PlacePixels(m_size.height(), origin.y(), nextRow.y(), lineCount),
        lineCount);

    auto* const pixels = reinterpret_cast<QRgb*>(screen.bits());
    const std::ptrdiff_t lineLength = screen.bytesPerLine() / std::ptrdiff_t{sizeof(QRgb)};
    const std::ptrdiff_t toNextLine = swapsAxes ? 1 : lineLength;
    const std::ptrdiff_t toNextPixel = swapsAxes ? lineLength : 1;
    ForRowBands(lineCount, std::int64_t{screen.width()} * screen.height(), [&](int begin, int end) {
        std::vector<Word> bits(m_wordsPerRow);
        for (int line = begin; line < end; ++line) {
            if (lines[line].IsEmpty())
                continue;
            std::ranges::fill(bits, 0);
            for (int row = lines[line].begin; row < lines[line].end; ++row)
                std::ranges::transform(bits, GetRow(row), bits.begin(), std::bit_or());
            QRgb* const out = pixels + line * toNextLine;
            ForRuns(bits, [&](int first, int last) {
                const int from = std::min(columns[first].begin, columns[last - 1].begin);
                const int to = std::max(columns[first].end, columns[last - 1].end);
                for (int i = from; i < to; ++i)
                    out[i * toNextPixel] = qRgb(255, 255, 255);
            });
        }
    });
}
