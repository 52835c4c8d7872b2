// The marker segments of a JPEG stream: everything but its entropy-coded data.
#pragma once

#include "data/codecs/DecodedPicture.h"
#include "data/codecs/JpegCodec.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace jpegmarker {
inline constexpr std::uint8_t SOF0 = 0xC0; // baseline
inline constexpr std::uint8_t SOF1 = 0xC1; // extended sequential
inline constexpr std::uint8_t SOF3 = 0xC3; // lossless
inline constexpr std::uint8_t DHT = 0xC4;
inline constexpr std::uint8_t RST0 = 0xD0;
inline constexpr std::uint8_t SOI = 0xD8;
inline constexpr std::uint8_t EOI = 0xD9;
inline constexpr std::uint8_t SOS = 0xDA;
inline constexpr std::uint8_t DQT = 0xDB;
inline constexpr std::uint8_t DRI = 0xDD;
inline constexpr std::uint8_t APP0 = 0xE0;
inline constexpr std::uint8_t APP14 = 0xEE;
}

class JpegMarkerReader
{
public:
    // Raises unless the stream begins with SOI.
    explicit JpegMarkerReader(ByteSpan stream);

    // Steps to the next marker, over bytes that belong to none.
    std::uint8_t Next();
    // What follows the length of the marker read last; empty for markers without one.
    ByteSpan Payload() const { return m_payload; }

    // The first byte behind the marker's segment.
    std::size_t Position() const { return m_position; }
    void SetPosition(std::size_t position) { m_position = position; }

private:
    std::uint8_t TakeByte();

    ByteSpan m_stream;
    std::size_t m_position = 2;
    ByteSpan m_payload;
};

struct JpegComponent
{
    std::uint8_t id = 0;
    int horizontal = 1; // sampling factors
    int vertical = 1;
    int quantTable = 0;
};

struct JpegFrame
{
    int width = 0;
    int height = 0;
    int precision = 0;
    std::vector<JpegComponent> components;

    bool HasEqualSampling() const;
};
JpegFrame ParseFrame(ByteSpan payload);

struct JpegScan
{
    struct Component
    {
        int index = 0; // in the frame
        int dcTable = 0;
        int acTable = 0;
    };
    std::vector<Component> components;
    int first = 0;          // the predictor of a lossless scan
    int pointTransform = 0; // lowest bits that a lossless scan leaves out
};
JpegScan ParseScan(ByteSpan payload, const JpegFrame& frame);

// A Huffman table as it stands in the stream.
struct HuffmanSpec
{
    std::array<std::uint8_t, 16> counts{}; // codes of each length from 1
    std::vector<std::uint8_t> symbols;     // in the order of their codes
};

// What segments before a scan set up for it.
struct JpegTables
{
    std::array<HuffmanSpec, 4> dc;
    std::array<HuffmanSpec, 4> ac;
    std::array<std::array<std::uint16_t, 64>, 4> quantization{}; // in zigzag order; zero when missing
    int restartInterval = 0;
    bool hasJfif = false;
    int adobeTransform = -1; // 0: no transform, 1: YCbCr, 2: YCCK; -1 without the segment

    // Takes what a segment sets up. Segments that set up nothing are passed over.
    void Read(std::uint8_t marker, ByteSpan payload);
};

// Whether a lossy picture is to be turned from YCbCr into RGB. What the stream says goes before what the
// caller believes.
bool NeedsRgb(const JpegFrame& frame, const JpegTables& tables, JpegColour colour);
