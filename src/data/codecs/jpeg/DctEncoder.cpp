/*
 * Encodes 16-bit samples as a 12-bit sequential JPEG. BlockReader turns each block of 8 x 8
 * samples into quantized coefficients. They are kept for the whole picture because ForEachCode
 * runs over them twice: first to count the symbols, from which the Huffman tables are made, then
 * to write the codes. Both runs must tell the same symbols, as one that wasn't counted gets no
 * code.
 */
#include "data/codecs/jpeg/Dct.h"
#include "data/codecs/jpeg/Encoders.h"
#include "data/codecs/jpeg/HuffmanEncoder.h"

#include <algorithm>
#include <cmath>

namespace {

// The standard's example table for brightness, row after row.
constexpr std::array<std::uint8_t, 64> kSteps = {16, 11, 10, 16, 24, 40, 51, 61, 12, 12, 14, 19, 26, 58, 60,
    55, 14, 13, 16, 24, 40, 57, 69, 56, 14, 17, 22, 29, 51, 87, 80, 62, 18, 22, 37, 56, 68, 109, 103, 77, 24,
    35, 55, 64, 81, 104, 113, 92, 49, 64, 78, 87, 103, 121, 120, 101, 72, 92, 95, 98, 112, 100, 103, 99};

// The table for a quality, scaled as libjpeg does it, in the order of the stream.
std::array<std::uint8_t, 64> MakeSteps(int quality)
{
    // Quality 50 keeps the table as it is, 25 doubles it and 90 takes a fifth: step 16 becomes (16
    // * 20 + 50) / 100 = 3. Quality 100 gives 0 percent, which the clamp below turns into steps of
    // 1.
    const int percent = quality < 50 ? 5000 / std::max(quality, 1) : 200 - 2 * quality;
    std::array<std::uint8_t, 64> steps;
    for (int k = 0; k < 64; ++k)
        steps[k] = static_cast<std::uint8_t>(std::clamp((kSteps[kZigzag[k]] * percent + 50) / 100, 1, 255));
    return steps;
}

using Coefficients = std::array<std::int16_t, 64>; // in the order of the stream

class BlockReader
{
public:
    BlockReader(ByteSpan pixels, const PixelDescription& layout, const std::array<std::uint8_t, 64>& steps)
        : m_pixels(pixels)
        , m_layout(layout)
    {
        for (int k = 0; k < 64; ++k)
            m_factors[k] = 1.0f / steps[k];
    }

    // Pixels beyond the right and lower edge repeat the last ones.
    Coefficients Read(int blockRow, int blockColumn, int component) const
    {
        DctBlock block;
        for (int y = 0; y < 8; ++y) {
            // With 10 rows, block row 1 reads rows 8 and 9, then row 9 six times more.
            const std::int64_t row = std::min(blockRow * 8 + y, m_layout.rows - 1);
            for (int x = 0; x < 8; ++x) {
                const std::int64_t column = std::min(blockColumn * 8 + x, m_layout.columns - 1);
                std::uint16_t sample;
                const std::int64_t index =
                    (row * m_layout.columns + column) * m_layout.samplesPerPixel + component;
                std::memcpy(&sample, m_pixels.data() + index * 2, 2);
                block[y * 8 + x] = static_cast<float>(std::min<int>(sample, 4095) - 2048);
            }
        }
        ForwardDct(block);

        // A block of zero samples has the first coefficient -2048 * 8 = -16384, which at step 1 is
        // clipped to -16383. Values thus take 14 bits at most, and differences of two of them 15.
        constexpr float kLimit = 16383;
        Coefficients coefficients;
        for (int k = 0; k < 64; ++k)
            coefficients[k] = static_cast<std::int16_t>(
                std::lrint(std::clamp(block[kZigzag[k]] * m_factors[k], -kLimit, kLimit)));
        return coefficients;
    }

private:
    ByteSpan m_pixels;
    // Only referred to, like the pixels: both must outlive the reader.
    const PixelDescription& m_layout;
    std::array<float, 64> m_factors;
};

// Tells the codes of a block: first the change of the mean, then each value with the zeros before it.
template <class UseDc, class UseAc>
void ForEachCode(const Coefficients& block, int lastDc, UseDc useDc, UseAc useAc)
{
    useDc(NumberLength(block[0] - lastDc), block[0] - lastDc);
    int zeros = 0;
    for (int k = 1; k < 64; ++k) {
        if (block[k] == 0) {
            ++zeros;
            continue;
        }
        // 20 zeros before a 5 give 0xF0 for 16 of them, then 0x43: 4 zeros and a number of 3 bits.
        // Zeros at the end of a block need no 0xF0, as the single 0 below covers them.
        for (; zeros > 15; zeros -= 16)
            useAc(0xF0, 0);
        useAc(zeros << 4 | NumberLength(block[k]), block[k]);
        zeros = 0;
    }
    if (zeros > 0)
        useAc(0, 0);
}

}

QByteArray EncodeDct(ByteSpan pixels, const PixelDescription& layout, int quality)
{
    const std::array<std::uint8_t, 64> steps = MakeSteps(quality);
    const BlockReader reader(pixels, layout, steps);
    const int components = layout.samplesPerPixel;
    std::vector<Coefficients> blocks;
    for (int row = 0; row * 8 < layout.rows; ++row)
        for (int column = 0; column * 8 < layout.columns; ++column)
            for (int component = 0; component < components; ++component)
                blocks.push_back(reader.Read(row, column, component));
    // The blocks of the components take turns, so the previous one of the same component lies that
    // many places back. The first of each is compared with 0.
    const auto lastDc = [&](std::size_t i) {
        return i < static_cast<std::size_t>(components) ? 0 : blocks[i - components][0];
    };

    SymbolCounts dcCounts{};
    SymbolCounts acCounts{};
    for (std::size_t i = 0; i < blocks.size(); ++i)
        ForEachCode(
            blocks[i], lastDc(i), [&](int symbol, int) { ++dcCounts[symbol]; },
            [&](int symbol, int) { ++acCounts[symbol]; });
    const HuffmanSpec dcSpec = MakeHuffmanSpec(dcCounts);
    const HuffmanSpec acSpec = MakeHuffmanSpec(acCounts);

    JpegWriter writer;
    // The leading 0 announces steps of one byte and table number 0.
    std::vector<std::uint8_t> table{0};
    table.insert(table.end(), steps.begin(), steps.end());
    writer.WriteSegment(jpegmarker::DQT, table);
    writer.WriteFrame(jpegmarker::SOF1, layout);
    writer.WriteHuffmanTable(0x00, dcSpec);
    writer.WriteHuffmanTable(0x10, acSpec);
    writer.WriteScan(components, 0, 63);

    const HuffmanEncoder dc(dcSpec);
    const HuffmanEncoder ac(acSpec);
    for (std::size_t i = 0; i < blocks.size(); ++i) {
        // A block has at most 64 codes, one for the first coefficient and 63 for the others. The
        // room must be there beforehand, as FlushWord doesn't check it.
        writer.Reserve(64);
        ForEachCode(
            blocks[i], lastDc(i), [&](int symbol, int value) { dc.Write(writer, symbol, value, symbol); },
            [&](int symbol, int value) { ac.Write(writer, symbol, value, symbol & 15); });
    }
    return writer.Finish();
}
