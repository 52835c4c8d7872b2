/*
 * Decodes lossless JPEG row by row: Huffman-coded differences are read into a row, the prediction
 * from its neighbours is added, and the samples go interleaved into one pixel block. A frame may
 * come in several scans with some of its components each; they all write into the same block,
 * which the first Decode makes. Finish therefore has pixels to give only after a Decode, and
 * IsComplete tells whether each component has had its scan.
 */
#include "data/codecs/jpeg/Predictors.h"
#include "data/codecs/jpeg/ScanDecoder.h"

#include <algorithm>

namespace {

// Turns the differences of a row into its samples; components lie interleaved.
template <class Predict>
void AddPrediction(
    std::span<std::uint16_t> row, const std::uint16_t* above, std::size_t step, Predict predict)
{
    // The first sample of each component has no left neighbour and takes the one above, whatever
    // the predictor. Sums wrap at 16 bits: above 100, a stored difference of 65535 stands for -1
    // and gives 99.
    for (std::size_t i = 0; i < step; ++i)
        row[i] = static_cast<std::uint16_t>(row[i] + above[i]);
    // Goes from left to right because row[i - step] must already be a sample and no longer a
    // difference. The left neighbour of the same component lies step entries back.
    for (std::size_t i = step; i < row.size(); ++i)
        row[i] = static_cast<std::uint16_t>(row[i] + predict(row[i - step], above[i], above[i - step]));
}

// The first row, and the first one behind a restart, knows only left neighbours.
void AddLeft(std::span<std::uint16_t> row, std::size_t step, int start)
{
    for (std::size_t i = 0; i < step; ++i)
        row[i] = static_cast<std::uint16_t>(row[i] + start);
    for (std::size_t i = step; i < row.size(); ++i)
        row[i] = static_cast<std::uint16_t>(row[i] + row[i - step]);
}

class LosslessDecoder : public ScanDecoder
{
public:
    explicit LosslessDecoder(const JpegFrame& frame)
        : m_frame(frame)
        , m_layout(DescribePicture(
              frame.width, frame.height, static_cast<int>(frame.components.size()), frame.precision))
        , m_done(frame.components.size())
    {
        // Each row is read as the same number of samples for each component, which holds only with
        // equal factors.
        if (!frame.HasEqualSampling())
            throw ECodecError(QStringLiteral("Lossless JPEG with subsampled colours is not supported."));
    }

    void Decode(const JpegScan& scan, const JpegTables& tables, EntropyData& data) override;
    bool IsComplete() const override { return std::ranges::all_of(m_done, std::identity()); }
    // Tables and colour play no part here: the samples go out as they were stored.
    DecodedPicture Finish(const JpegTables&, JpegColour) override { return {m_layout, m_pixels}; }

private:
    void MakePixels(std::size_t streamSize);
    void Store(const JpegScan& scan, int row, std::span<const std::uint16_t> samples);

    JpegFrame m_frame;
    PixelDescription m_layout;
    PixelBlockPtr m_pixels;
    std::vector<char> m_done; // for each component
};

void ReadDifferences(
    std::span<std::uint16_t> row, const std::vector<const HuffmanDecoder*>& decoders, BitReader& reader)
{
    BitReader bits = reader; // the compiler keeps a local copy in registers
    if (decoders.size() == 1) {
        const HuffmanDecoder& decoder = *decoders[0];
        for (std::uint16_t& difference : row) {
            bits.Refill();
            difference = static_cast<std::uint16_t>(decoder.Read(bits).value);
        }
    } else {
        // The row holds whole pixels, as Decode makes its size a multiple of the number of
        // decoders.
        for (std::size_t i = 0; i < row.size(); i += decoders.size())
            for (std::size_t component = 0; component < decoders.size(); ++component) {
                bits.Refill();
                row[i + component] = static_cast<std::uint16_t>(decoders[component]->Read(bits).value);
            }
    }
    // Asked once a row rather than for each sample. A row that ran past the data raises before it
    // is stored.
    if (bits.IsOverrun())
        throw EStreamCutOff();
    // Handed back so that the next row goes on where this one ended.
    reader = bits;
}

void LosslessDecoder::Decode(const JpegScan& scan, const JpegTables& tables, EntropyData& data)
{
    // WithPredictor takes any other number for 7, so the range is checked here. A point transform
    // as large as the precision would make the shift for the start value negative.
    if (scan.first < 1 || scan.first > 7 || scan.pointTransform >= m_frame.precision)
        throw ECodecError(QStringLiteral("A lossless JPEG scan has an unknown predictor."));
    // The interval counts pixels here, and a restart is only looked for between rows. With a width
    // of 100, an interval of 200 means every two rows; 0 means no restarts.
    if (tables.restartInterval % m_frame.width != 0)
        throw ECodecError(QStringLiteral("A lossless JPEG scan restarts within a row."));
    MakePixels(data.StreamSize());

    std::array<HuffmanDecoder, 4> tablesInUse;
    std::vector<const HuffmanDecoder*> decoders;
    for (const JpegScan::Component& component : scan.components) {
        // Components that name the same table share one decoder. The array never grows, so the
        // pointers kept below stay valid.
        HuffmanDecoder& decoder = tablesInUse[component.dcTable];
        if (decoder.IsEmpty())
            decoder = HuffmanDecoder(tables.dc[component.dcTable], HuffmanDecoder::Kind::Difference);
        decoders.push_back(&decoder);
    }

    const std::size_t step = scan.components.size();
    const int rowsToRestart = tables.restartInterval / m_frame.width;
    // The middle of the range of the coded samples: 2048 for 12 bits, 512 when two of them are
    // left out.
    const int start = 1 << (m_frame.precision - scan.pointTransform - 1);
    std::vector<std::uint16_t> row(step * m_frame.width);
    std::vector<std::uint16_t> above(row.size());
    BitReader bits = data.Open();
    for (int y = 0; y < m_frame.height; ++y) {
        const bool restarts = rowsToRestart > 0 && y > 0 && y % rowsToRestart == 0;
        if (restarts) {
            // With two rows to a restart, rows 2 and 4 pass restarts 0 and 1. The reader has to be
            // opened again, as its bits belong to the data before the marker.
            data.PassRestart(y / rowsToRestart - 1);
            bits = data.Open();
        }
        ReadDifferences(row, decoders, bits);
        if (y == 0 || restarts)
            AddLeft(row, step, start);
        else
            WithPredictor(scan.first, [&](auto predict) { AddPrediction(row, above.data(), step, predict); });
        Store(scan, y, row);
        // The finished row becomes the upper neighbour. What is left in the other one is
        // overwritten by the next differences.
        row.swap(above);
    }
    // Marked only after the last row, so a scan that raises doesn't count as done.
    for (const JpegScan::Component& component : scan.components)
        m_done[component.index] = true;
}

void LosslessDecoder::MakePixels(std::size_t streamSize)
{
    // Later scans keep the block, since it holds the components of earlier ones.
    if (m_pixels)
        return;
    // Each sample takes a bit at least: a damaged header doesn't make us ask for memory that nothing will
    // fill.
    if (static_cast<std::uint64_t>(m_layout.PixelCount()) > streamSize * 8)
        throw EStreamCutOff();
    m_pixels = std::make_shared<TPixelBlock>(m_layout.FrameSize());
}

void LosslessDecoder::Store(const JpegScan& scan, int row, std::span<const std::uint16_t> samples)
{
    const std::size_t step = scan.components.size();
    const std::size_t pixelStep = m_frame.components.size();
    // Counted in samples, not bytes; the pointer it is added to has the type of the sample.
    const std::size_t begin = pixelStep * m_frame.width * row;
    const int shift = scan.pointTransform;
    const auto copy = [&](auto* target) {
        using Sample = std::remove_pointer_t<decltype(target)>;
        // With all components in the order of the frame, the row already lies as in the picture.
        if (step == pixelStep) {
            std::ranges::transform(
                samples, target, [shift](int v) { return static_cast<Sample>(v << shift); });
            return;
        }
        // Each component goes to its own place in the pixel: a scan of only index 2 out of three
        // fills samples 2, 5, 8 and so on.
        for (std::size_t i = 0; i < step; ++i) {
            Sample* next = target + scan.components[i].index;
            for (std::size_t x = i; x < samples.size(); x += step, next += pixelStep)
                *next = static_cast<Sample>(samples[x] << shift);
        }
    };
    if (m_layout.BytesPerSample() == 1)
        copy(m_pixels->Bytes().data() + begin);
    else
        copy(m_pixels->Words().data() + begin);
}

}

std::unique_ptr<ScanDecoder> MakeLosslessDecoder(const JpegFrame& frame)
{
    return std::make_unique<LosslessDecoder>(frame);
}
