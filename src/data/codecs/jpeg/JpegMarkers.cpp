/*
 * Splits a JPEG stream into its marker segments and turns their payloads into plain structs.
 * JpegMarkerReader walks the stream and hands out each payload as a view into it, so the stream
 * has to outlive both. ParseFrame comes before ParseScan, which looks its components up in the
 * frame. JpegTables gathers what later scans need; a table read later replaces the one of the same
 * number. Input that breaks a checked rule raises ECodecError, or EStreamCutOff where the stream
 * stops too early.
 */
#include "data/codecs/jpeg/JpegMarkers.h"

#include <algorithm>
#include <cstring>

namespace {

// Reads numbers of a segment and raises at its end.
class SegmentReader
{
public:
    explicit SegmentReader(ByteSpan bytes)
        : m_bytes(bytes)
    {
    }

    bool AtEnd() const { return m_bytes.empty(); }
    int Byte() { return Take(1)[0]; }
    int Word()
    {
        const ByteSpan bytes = Take(2);
        // The high byte comes first: 0x01 0x2C gives 300.
        return bytes[0] << 8 | bytes[1];
    }
    // The length is checked before anything is cut off, so a call that raises leaves the reader
    // where it was. The result is a view into the segment, not a copy.
    ByteSpan Take(std::size_t count)
    {
        if (count > m_bytes.size())
            throw ECodecError(QStringLiteral("A segment of the JPEG stream is too short."));
        const ByteSpan taken = m_bytes.first(count);
        m_bytes = m_bytes.subspan(count);
        return taken;
    }

private:
    ByteSpan m_bytes;
};

// These markers stand alone: 0x01 and 0xD0 to 0xD9, with SOI among them. Reading a length behind
// one would swallow the bytes of what comes next.
bool HasNoLength(std::uint8_t marker)
{
    return marker == 0x01 || (marker >= jpegmarker::RST0 && marker <= jpegmarker::EOI);
}

void ReadHuffmanTables(JpegTables& tables, SegmentReader segment)
{
    // One segment may hold several tables back to back, so reading goes on to its end.
    while (!segment.AtEnd()) {
        const int target = segment.Byte();
        // Only bit 4, the class, and the two lowest bits, the number, may be set. 0x11 is AC table
        // 1, 0x04 is refused, and so the index stays within the four tables.
        if ((target & 0xEC) != 0)
            throw ECodecError(QStringLiteral("A Huffman table has an impossible number."));

        HuffmanSpec spec;
        const ByteSpan counts = segment.Take(16);
        std::copy(counts.begin(), counts.end(), spec.counts.begin());
        int total = 0;
        int free = 1; // codes of the length that are not the start of a shorter one
        for (const int count : spec.counts) {
            total += count;
            // Each further bit doubles the codes still free. Counts of 0, 1 and 5 leave 2, 3 and
            // 1; a first count of 3 gives -1 and raises. Without any codes it ends at 65536, which
            // fits an int.
            free = free * 2 - count;
            if (free < 0)
                throw ECodecError(QStringLiteral("A Huffman table holds more codes than there can be."));
        }
        const ByteSpan symbols = segment.Take(total);
        spec.symbols.assign(symbols.begin(), symbols.end());
        (target & 0x10 ? tables.ac : tables.dc)[target & 3] = std::move(spec);
    }
}

void ReadQuantizationTables(JpegTables& tables, SegmentReader segment)
{
    while (!segment.AtEnd()) {
        const int target = segment.Byte();
        // Bit 4 tells here whether the 64 steps take one byte or two. They go straight into the
        // table, so those read before a short segment raises stay there, while a Huffman table is
        // stored only when whole.
        if ((target & 0xEC) != 0)
            throw ECodecError(QStringLiteral("A quantization table has an impossible number."));
        for (std::uint16_t& step : tables.quantization[target & 3])
            step = static_cast<std::uint16_t>(target & 0x10 ? segment.Word() : segment.Byte());
    }
}

bool BeginsWith(ByteSpan payload, const char* text)
{
    const std::size_t length = std::strlen(text);
    // The size is compared first, so that memcmp never reads behind a short payload. The closing
    // zero of the text isn't compared.
    return payload.size() >= length && std::memcmp(payload.data(), text, length) == 0;
}

}

JpegMarkerReader::JpegMarkerReader(ByteSpan stream)
    : m_stream(stream)
{
    if (stream.size() < 2 || stream[0] != 0xFF || stream[1] != jpegmarker::SOI)
        throw ECodecError(QStringLiteral("Not a JPEG file"));
}

std::uint8_t JpegMarkerReader::Next()
{
    std::uint8_t marker = 0;
    while (marker == 0) {
        // Looks for 0xFF, passes over repeated 0xFF and starts again when a 0 follows, since that
        // is a data byte and no marker. FF 00 12 FF FF C4 gives C4.
        while (TakeByte() != 0xFF) { }
        do
            marker = TakeByte();
        while (marker == 0xFF);
    }

    // Cleared first, so that a marker without a length doesn't show the payload of the one before.
    m_payload = {};
    if (HasNoLength(marker))
        return marker;

    // Taken in a statement of its own because the operands of | have no fixed order of evaluation.
    const std::size_t high = TakeByte();
    const std::size_t length = high << 8 | TakeByte();
    // The length counts its own two bytes: 2 means an empty payload.
    if (length < 2)
        throw ECodecError(QStringLiteral("A segment of the JPEG stream has an impossible length."));
    // TakeByte has just succeeded, so the position is at most the size and the subtraction can't
    // wrap.
    if (length - 2 > m_stream.size() - m_position)
        throw EStreamCutOff();
    m_payload = m_stream.subspan(m_position, length - 2);
    m_position += length - 2;
    return marker;
}

std::uint8_t JpegMarkerReader::TakeByte()
{
    if (m_position >= m_stream.size())
        throw EStreamCutOff();
    return m_stream[m_position++];
}

bool JpegFrame::HasEqualSampling() const
{
    // Without components this is true, and components[0] is never touched.
    return std::ranges::all_of(components, [this](const JpegComponent& component) {
        return component.horizontal == components[0].horizontal
            && component.vertical == components[0].vertical;
    });
}

JpegFrame ParseFrame(ByteSpan payload)
{
    SegmentReader segment(payload);
    JpegFrame frame;
    frame.precision = segment.Byte();
    frame.height = segment.Word();
    frame.width = segment.Word();
    const int count = segment.Byte();
    if (frame.width == 0 || frame.height == 0 || count == 0)
        throw ECodecError(QStringLiteral("Empty JPEG image (DNL not supported)"));
    if (count > 4)
        throw ECodecError(QStringLiteral("Too many components!"));
    if (frame.precision < 2 || frame.precision > 16)
        throw ECodecError(QStringLiteral("Unsupported JPEG data precision"));
    // Six fixed bytes and three for each component: three components need exactly 15. Bytes left
    // over are refused too.
    if (payload.size() != 6u + 3 * count)
        throw ECodecError(QStringLiteral("Bogus SOF length"));

    for (int i = 0; i < count; ++i) {
        JpegComponent component;
        component.id = static_cast<std::uint8_t>(segment.Byte());
        const int sampling = segment.Byte();
        // The high half is horizontal: 0x21 means 2 across and 1 down.
        component.horizontal = sampling >> 4;
        component.vertical = sampling & 15;
        component.quantTable = segment.Byte();
        if (component.horizontal < 1 || component.horizontal > 4 || component.vertical < 1
            || component.vertical > 4 || component.quantTable > 3)
            throw ECodecError(QStringLiteral("A JPEG component has impossible values."));
        frame.components.push_back(component);
    }
    return frame;
}

JpegScan ParseScan(ByteSpan payload, const JpegFrame& frame)
{
    SegmentReader segment(payload);
    JpegScan scan;
    const int count = segment.Byte();
    if (count < 1 || count > static_cast<int>(frame.components.size()))
        throw ECodecError(QStringLiteral("A JPEG scan has an impossible number of components."));
    for (int i = 0; i < count; ++i) {
        const int id = segment.Byte();
        const int tables = segment.Byte();
        const auto found = std::ranges::find(frame.components, id, &JpegComponent::id);
        const int index = static_cast<int>(found - frame.components.begin());
        // The indices have to rise, so no component comes twice in a scan. LosslessDecoder::Store
        // relies on this order when a scan has all components.
        const bool inOrder = scan.components.empty() || index > scan.components.back().index;
        // An unknown id gives the index behind the last component, which is refused here before it
        // is stored. The mask keeps both table numbers within 0 to 3.
        if (found == frame.components.end() || !inOrder || (tables & 0xCC) != 0)
            throw ECodecError(QStringLiteral("A JPEG scan names an unknown component or table."));
        scan.components.push_back({index, tables >> 4, tables & 15});
    }
    scan.first = segment.Byte();
    segment.Byte(); // last coefficient: some encoders write 0 where 63 is meant, and sequential scans have
                    // them all
    scan.pointTransform = segment.Byte() & 15;
    return scan;
}

void JpegTables::Read(std::uint8_t marker, ByteSpan payload)
{
    switch (marker) {
    case jpegmarker::DHT:
        ReadHuffmanTables(*this, SegmentReader(payload));
        break;
    case jpegmarker::DQT:
        ReadQuantizationTables(*this, SegmentReader(payload));
        break;
    case jpegmarker::DRI:
        if (payload.size() != 2)
            throw ECodecError(QStringLiteral("Bogus length in DRI"));
        restartInterval = payload[0] << 8 | payload[1];
        break;
    case jpegmarker::APP0:
        // Once set it stays set; another kind of APP0 segment doesn't clear it.
        hasJfif = hasJfif || BeginsWith(payload, "JFIF");
        break;
    case jpegmarker::APP14:
        // The transform is the twelfth byte. A shorter segment leaves the value as it was, -1 at
        // first.
        if (payload.size() >= 12 && BeginsWith(payload, "Adobe"))
            adobeTransform = payload[11];
        break;
    default:
        break;
    }
}

// The first answer wins: number of components and the caller's wish for stored values, then JFIF,
// Adobe, the component ids, and the caller's belief last. If the caller says RGB but the first
// component has factors 2 by 2 and the others 1 by 1, the answer is still true.
bool NeedsRgb(const JpegFrame& frame, const JpegTables& tables, JpegColour colour)
{
    if (frame.components.size() != 3 || colour == JpegColour::AsStored)
        return false;
    if (tables.hasJfif)
        return true;
    if (tables.adobeTransform >= 0)
        return tables.adobeTransform != 0;
    if (frame.components[0].id == 'R' && frame.components[1].id == 'G' && frame.components[2].id == 'B')
        return false;
    // Nobody samples green and blue more coarsely than red, whatever the data set says.
    return colour != JpegColour::Rgb || !frame.HasEqualSampling();
}
