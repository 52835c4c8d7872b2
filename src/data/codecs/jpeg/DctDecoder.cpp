/*
 * Turns the scans of a DCT-coded JPEG frame into pixels. A decoder serves one frame and lays out a
 * plane for each component; a call of Decode fills the planes of the components its scan names,
 * block by block, by Huffman decoding, dequantization and the inverse transform. Finish then
 * weaves the planes into rows of pixels. It reads the planes without checking them, so IsComplete
 * must hold before.
 */
#include "data/codecs/Colour.h"
#include "data/codecs/jpeg/Dct.h"
#include "data/codecs/jpeg/ScanDecoder.h"

#include <algorithm>

namespace {

int DivideUp(int value, int divisor)
{
    return (value + divisor - 1) / divisor;
}

// The samples of one component, whole blocks of them.
struct Plane
{
    int horizontal = 1; // sampling factors
    int vertical = 1;
    int blockColumns = 0;
    // Stays empty until a scan brings the component, which is how a second scan of it and an
    // incomplete picture are noticed.
    std::vector<std::uint16_t> samples;

    std::size_t Stride() const { return std::size_t{8} * blockColumns; }
};

class DctDecoder : public ScanDecoder
{
public:
    explicit DctDecoder(const JpegFrame& frame);

    void Decode(const JpegScan& scan, const JpegTables& tables, EntropyData& data) override;
    bool IsComplete() const override
    {
        return std::ranges::none_of(m_planes, [](const Plane& plane) { return plane.samples.empty(); });
    }
    DecodedPicture Finish(const JpegTables& tables, JpegColour colour) override;

private:
    // What one component of a scan needs.
    struct Channel
    {
        Plane* plane;
        HuffmanDecoder dc;
        HuffmanDecoder ac;
        std::array<std::uint16_t, 64> steps;
        std::int16_t lastDc = 0;
    };
    std::vector<Channel> OpenChannels(const JpegScan& scan, const JpegTables& tables, std::size_t streamSize);
    void DecodeBlock(Channel& channel, BitReader& bits, int blockRow, int blockColumn);

    JpegFrame m_frame;
    int m_horizontal = 1; // the greatest sampling factors
    int m_vertical = 1;
    int m_unitColumns = 0; // groups of blocks of all components
    int m_unitRows = 0;
    std::vector<Plane> m_planes;
};

DctDecoder::DctDecoder(const JpegFrame& frame)
    : m_frame(frame)
{
    for (const JpegComponent& component : frame.components) {
        m_horizontal = std::max(m_horizontal, component.horizontal);
        m_vertical = std::max(m_vertical, component.vertical);
    }
    // Planes are made of whole groups: a width of 100 with 2 as the greatest factor gives 7 groups
    // of 16 samples, so 14 blocks across for a component with factor 2 and 7 for one with factor
    // 1.
    m_unitColumns = DivideUp(frame.width, 8 * m_horizontal);
    m_unitRows = DivideUp(frame.height, 8 * m_vertical);
    for (const JpegComponent& component : frame.components)
        m_planes.push_back(
            {component.horizontal, component.vertical, m_unitColumns * component.horizontal, {}});
}

std::vector<DctDecoder::Channel> DctDecoder::OpenChannels(
    const JpegScan& scan, const JpegTables& tables, std::size_t streamSize)
{
    std::vector<Channel> channels;
    for (const JpegScan::Component& component : scan.components) {
        Plane& plane = m_planes[component.index];
        // The leading size_t keeps the product from being worked out in int. A stream of 1000
        // bytes has room for 4000 blocks at most, and larger claims are refused before memory is
        // taken for them.
        const std::size_t blocks = std::size_t{1} * plane.blockColumns * m_unitRows * plane.vertical;
        // Each block takes two bits at least.
        if (!plane.samples.empty() || blocks > streamSize * 4)
            throw ECodecError(QStringLiteral("A JPEG scan doesn't fit its frame."));
        plane.samples.resize(blocks * 64);

        const auto& steps = tables.quantization[m_frame.components[component.index].quantTable];
        if (steps[0] == 0)
            throw ECodecError(QStringLiteral("A JPEG quantization table is missing."));
        channels.push_back(
            {&plane, HuffmanDecoder(tables.dc[component.dcTable], HuffmanDecoder::Kind::Difference),
                HuffmanDecoder(tables.ac[component.acTable], HuffmanDecoder::Kind::Coefficient), steps});
    }
    return channels;
}

void DctDecoder::Decode(const JpegScan& scan, const JpegTables& tables, EntropyData& data)
{
    std::vector<Channel> channels = OpenChannels(scan, tables, data.StreamSize());
    // A scan of one component has its blocks row by row, without those that only fill up a group.
    const bool single = channels.size() == 1;
    const Plane& first = *channels[0].plane;
    // With 81 columns and factor 2 of 2, a scan of its own has 11 blocks in a row, though the
    // plane is 12 wide (6 groups of 2). The last one stays zero, and Finish doesn't reach it.
    const int columns =
        single ? DivideUp(DivideUp(m_frame.width * first.horizontal, m_horizontal), 8) : m_unitColumns;
    const int rows = single ? DivideUp(DivideUp(m_frame.height * first.vertical, m_vertical), 8) : m_unitRows;

    BitReader bits = data.Open();
    for (int unit = 0; unit < rows * columns; ++unit) {
        // Restarts are counted in units: with an interval of 4, unit 8 passes restart number 1.
        // Open uses the same buffer again, so the old reader must be replaced, and the sums of
        // differences start from 0.
        if (tables.restartInterval > 0 && unit > 0 && unit % tables.restartInterval == 0) {
            data.PassRestart(unit / tables.restartInterval - 1);
            bits = data.Open();
            for (Channel& channel : channels)
                channel.lastDc = 0;
        }
        const int row = unit / columns;
        const int column = unit % columns;
        for (Channel& channel : channels) {
            const int across = single ? 1 : channel.plane->horizontal;
            const int down = single ? 1 : channel.plane->vertical;
            // In a group of 2 x 2 blocks at row 1, column 3, block 3 goes to block row 3, block
            // column 7 of the plane.
            for (int block = 0; block < across * down; ++block)
                DecodeBlock(channel, bits, row * down + block / across, column * across + block % across);
        }
        // Behind the end the reader gives zeros instead of raising, so each unit ends with this
        // check.
        if (bits.IsOverrun())
            throw EStreamCutOff();
    }
}

void DctDecoder::DecodeBlock(Channel& channel, BitReader& bits, int blockRow, int blockColumn)
{
    DctBlock block{};
    bits.Refill();
    channel.lastDc = static_cast<std::int16_t>(channel.lastDc + channel.dc.Read(bits).value);
    block[0] = static_cast<float>(channel.lastDc * channel.steps[0]);

    for (int k = 1; k < 64; ++k) {
        bits.Refill();
        const auto [symbol, value] = channel.ac.Read(bits);
        if (symbol == 0) // the rest of the block is zero
            break;
        // Symbol 0x32 at k = 1 skips 3 zeros and puts a 2-bit value at k = 4. 0xF0 skips 15 and
        // stores a zero as the sixteenth. The check must follow the skip, which can carry k beyond
        // the end of kZigzag.
        k += symbol >> 4; // skips the zeros before the value
        if (k > 63)
            throw ECodecError(QStringLiteral("A block of the JPEG data holds too many values."));
        block[kZigzag[k]] = static_cast<float>(value * channel.steps[k]);
    }

    InverseDct(block);
    // The coefficients describe samples centred on zero: with 12 bits, 2048 is added back and 4095
    // is the highest result.
    const float middle = static_cast<float>(1 << (m_frame.precision - 1));
    const float highest = 2 * middle - 1;
    const std::size_t stride = channel.plane->Stride();
    std::uint16_t* target = channel.plane->samples.data() + (blockRow * stride + blockColumn) * 8;
    for (int y = 0; y < 8; ++y, target += stride)
        for (int x = 0; x < 8; ++x)
            target[x] =
                static_cast<std::uint16_t>(std::clamp(block[y * 8 + x] + middle, 0.0f, highest) + 0.5f);
}

DecodedPicture DctDecoder::Finish(const JpegTables& tables, JpegColour colour)
{
    const int samples = static_cast<int>(m_planes.size());
    DecodedPicture picture{DescribePicture(m_frame.width, m_frame.height, samples, m_frame.precision), {}};
    picture.pixels = std::make_shared<TPixelBlock>(picture.layout.FrameSize());
    picture.isExact = false;
    const bool convert = NeedsRgb(m_frame, tables, colour);

    for (int y = 0; y < m_frame.height; ++y) {
        const std::span row = picture.pixels->Words().subspan(
            std::size_t{1} * y * m_frame.width * samples, std::size_t{1} * m_frame.width * samples);
        for (int component = 0; component < samples; ++component) {
            const Plane& plane = m_planes[component];
            // A component with factor 1 of 2 gives its row 0 to rows 0 and 1 of the picture;
            // columns are repeated the same way.
            const std::uint16_t* source =
                plane.samples.data() + (y * plane.vertical / m_vertical) * plane.Stride();
            for (int x = 0; x < m_frame.width; ++x)
                row[std::size_t{1} * x * samples + component] = source[x * plane.horizontal / m_horizontal];
        }
        if (convert)
            YbrToRgb(row, m_frame.precision);
    }
    return picture;
}

}

std::unique_ptr<ScanDecoder> MakeDctDecoder(const JpegFrame& frame)
{
    return std::make_unique<DctDecoder>(frame);
}
