/*
 * Encodes a picture as lossless JPEG in two passes over the same rows. The first counts how long
 * the differences are, the second writes them with Huffman codes made from those counts. Both take
 * their differences from DifferenceReader, so each symbol written has been counted before and has
 * a code.
 */
#include "data/codecs/jpeg/Encoders.h"
#include "data/codecs/jpeg/HuffmanEncoder.h"
#include "data/codecs/jpeg/Predictors.h"

#include <algorithm>

namespace {

// Goes through a picture and tells each row's differences from what is predicted.
class DifferenceReader
{
public:
    // Keeps a view of the pixels and a reference to the layout, so both have to outlive the
    // reader.
    DifferenceReader(ByteSpan pixels, const PixelDescription& layout, int predictor)
        : m_pixels(pixels)
        , m_layout(layout)
        , m_predictor(predictor)
        , m_row(static_cast<std::size_t>(layout.columns) * layout.samplesPerPixel)
        , m_above(m_row.size())
        , m_differences(m_row.size())
    {
    }

    template <class Use> void ForEachRow(Use use)
    {
        for (int y = 0; y < m_layout.rows; ++y) {
            Load(y);
            // The first row doesn't look at m_above, which makes a second pass give the same
            // differences as the first. Its start is the middle of the range, 2048 for 12 bits.
            if (y == 0)
                Compare(1 << (m_layout.bitsStored - 1), [](int a, int, int) { return a; });
            else
                WithPredictor(m_predictor, [this](auto predict) { Compare(0, predict); });
            use(std::span<const std::int16_t>(m_differences));
            m_row.swap(m_above);
        }
    }

private:
    void Load(int y)
    {
        // Rows lie packed without padding; two-byte samples are taken in the byte order of the
        // machine.
        if (m_layout.BytesPerSample() == 1)
            std::copy_n(m_pixels.data() + m_row.size() * y, m_row.size(), m_row.begin());
        else
            std::memcpy(m_row.data(), m_pixels.data() + m_row.size() * 2 * y, m_row.size() * 2);
    }
    // A start of 0 means that the first pixel is compared with the one above it.
    template <class Predict> void Compare(int start, Predict predict)
    {
        const std::size_t step = m_layout.samplesPerPixel;
        for (std::size_t i = 0; i < step; ++i)
            m_differences[i] = static_cast<std::int16_t>(m_row[i] - (start ? start : m_above[i]));
        // The cast wraps at 16 bits: 65535 where 0 is predicted becomes -1, and adding with the
        // same wrap gives 65535 again.
        for (std::size_t i = step; i < m_row.size(); ++i)
            m_differences[i] =
                static_cast<std::int16_t>(m_row[i] - predict(m_row[i - step], m_above[i], m_above[i - step]));
    }

    ByteSpan m_pixels;
    const PixelDescription& m_layout;
    int m_predictor;
    std::vector<std::uint16_t> m_row;
    std::vector<std::uint16_t> m_above;
    std::vector<std::int16_t> m_differences;
};

}

QByteArray EncodeLossless(ByteSpan pixels, const PixelDescription& layout, int predictor)
{
    DifferenceReader reader(pixels, layout, predictor);
    SymbolCounts counts{};
    reader.ForEachRow([&counts](std::span<const std::int16_t> differences) {
        // Lengths run from 0 to 16, the last for -32768 only.
        for (const int difference : differences)
            ++counts[NumberLength(difference)];
    });

    const HuffmanSpec spec = MakeHuffmanSpec(counts);
    JpegWriter writer;
    writer.WriteFrame(jpegmarker::SOF3, layout);
    writer.WriteHuffmanTable(0x00, spec);
    writer.WriteScan(layout.samplesPerPixel, predictor, 0);

    const HuffmanEncoder encoder(spec);
    reader.ForEachRow([&](std::span<const std::int16_t> differences) {
        writer.Reserve(differences.size());
        for (const int difference : differences) {
            const int length = NumberLength(difference);
            // For 3 the two bits 11 follow the code, for -3 the bits 00, as Write takes 1 off
            // negative numbers.
            encoder.Write(writer, length, difference, length & 15); // no bits follow the code of 32768
        }
    });
    return writer.Finish();
}
