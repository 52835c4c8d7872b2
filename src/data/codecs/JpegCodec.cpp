/*
 * Reads and writes JPEG by walking through a stream's markers and handing the samples to one of
 * several coders. The frame header picks the decoder: one for lossless frames, one for 12-bit DCT
 * frames, and none for 8-bit ones, which go to the system's library. Tables are gathered on the
 * way and passed to each scan, so the segments must be taken in the stream's order. Lossy
 * compression picks its encoder by the depth of the samples.
 */
#include "data/codecs/JpegCodec.h"

#include "data/codecs/jpeg/Encoders.h"
#include "data/codecs/jpeg/ScanDecoder.h"
#include "data/codecs/jpeg/TurboCodec.h"

#include <algorithm>

namespace {

bool IsFrameMarker(std::uint8_t marker)
{
    // Within this range 0xC4 announces Huffman tables and 0xCC the settings of arithmetic coding,
    // so neither begins a frame.
    return marker >= 0xC0 && marker <= 0xCF && marker != jpegmarker::DHT && marker != 0xCC;
}

void RequireKnownFrame(std::uint8_t marker)
{
    if (marker != jpegmarker::SOF0 && marker != jpegmarker::SOF1 && marker != jpegmarker::SOF3)
        throw ECodecError(QStringLiteral("This kind of JPEG is not supported."));
}

std::unique_ptr<ScanDecoder> MakeDecoder(std::uint8_t marker, const JpegFrame& frame, std::size_t streamSize)
{
    // Lossless frames return before the size check, which counts the blocks of a DCT frame: 512 x
    // 512 pixels need at least 262144 / 256 = 1024 bytes.
    if (marker == jpegmarker::SOF3)
        return MakeLosslessDecoder(frame);
    // Each block of 64 pixels takes two bits at least: a damaged header doesn't make us ask for memory that
    // nothing will fill.
    if (std::int64_t{frame.width} * frame.height > static_cast<std::int64_t>(streamSize) * 256)
        throw EStreamCutOff();
    if (frame.precision == 8)
        return nullptr;
    if (frame.precision != 12)
        throw ECodecError(QStringLiteral("Unsupported JPEG data precision"));
    return MakeDctDecoder(frame);
}

// A buffer longer than the frame passes; a shorter one would leave the encoder without all its
// samples.
void RequireWhole(ByteSpan pixels, const PixelDescription& layout, int maximumSide)
{
    const bool hasSize = layout.columns > 0 && layout.rows > 0 && layout.samplesPerPixel > 0
        && layout.samplesPerPixel <= 4 && layout.columns <= maximumSide && layout.rows <= maximumSide;
    if (!hasSize || static_cast<std::int64_t>(pixels.size()) < layout.FrameSize())
        throw ECodecError(QStringLiteral("The picture to compress doesn't fit its description."));
}

constexpr int kLongestSide = 65500; // what decoders in use accept

}

std::optional<JpegHeader> ReadJPEGHeaderInfo(QIODevice& stream)
{
    try {
        // Large application segments can push the frame header beyond the first 4096 bytes;
        // ParseBegin then peeks at 65536 and more, while the device's position stays.
        return ParseBegin([&](qint64 size) { return stream.peek(size); },
            [](ByteSpan begin) { return ReadJPEGHeaderInfo(begin); });
    } catch (const ECodecError&) {
        return {};
    }
}

JpegHeader ReadJPEGHeaderInfo(ByteSpan stream)
{
    JpegMarkerReader reader(stream);
    for (;;) {
        const std::uint8_t marker = reader.Next();
        if (IsFrameMarker(marker)) {
            RequireKnownFrame(marker);
            const JpegFrame frame = ParseFrame(reader.Payload());
            return {frame.width, frame.height, frame.precision, static_cast<int>(frame.components.size()),
                marker == jpegmarker::SOF3};
        }
        // A plain ECodecError ends the search here, where EStreamCutOff would make ParseBegin
        // fetch more bytes.
        if (marker == jpegmarker::SOI || marker == jpegmarker::EOI || marker == jpegmarker::SOS)
            throw ECodecError(QStringLiteral("Not a JPEG file"));
        JpegTables().Read(marker, reader.Payload());
    }
}

DecodedPicture DecompressJPGImage(ByteSpan stream, JpegColour colour)
{
    JpegMarkerReader reader(stream);
    JpegTables tables;
    std::optional<JpegFrame> frame;
    std::unique_ptr<ScanDecoder> decoder; // null when the system's library decodes the stream
    for (;;) {
        const std::uint8_t marker = reader.Next();
        if (IsFrameMarker(marker)) {
            RequireKnownFrame(marker);
            if (frame)
                throw ECodecError(QStringLiteral("The JPEG stream holds a second frame."));
            frame = ParseFrame(reader.Payload());
            decoder = MakeDecoder(marker, *frame, stream.size());
        } else if (marker == jpegmarker::SOS) {
            if (!frame)
                throw ECodecError(QStringLiteral("The JPEG stream lacks its frame header."));
            // The colour is settled from the tables read up to the first scan; the library then
            // gets the stream from its very beginning.
            if (!decoder)
                return DecodeEightBits(stream, NeedsRgb(*frame, tables, colour));
            EntropyData data(stream, reader.Position());
            decoder->Decode(ParseScan(reader.Payload(), *frame), tables, data);
            // The end marker is not looked for: some writers leave it out or swap its bytes.
            if (decoder->IsComplete())
                return decoder->Finish(tables, colour);
            // Goes on behind the scan's data, as a picture may be spread over several scans with
            // new tables between them.
            reader.SetPosition(data.Position());
        } else if (marker == jpegmarker::EOI) {
            throw EStreamCutOff();
        } else {
            tables.Read(marker, reader.Payload());
        }
    }
}

QByteArray CompressJPGLossy(ByteSpan pixels, const PixelDescription& layout, int quality)
{
    RequireWhole(pixels, layout, kLongestSide);
    // Both conditions count: samples of 8 bits or fewer that lie in 16-bit words go to EncodeDct.
    if (layout.bitsAllocated == 8 && layout.bitsStored <= 8)
        return EncodeEightBits(pixels, layout, std::clamp(quality, 0, 100));
    if (layout.bitsAllocated != 16 || layout.bitsStored > 12)
        throw ECodecError(QStringLiteral("Unsupported JPEG data precision"));
    return EncodeDct(pixels, layout, std::clamp(quality, 0, 100));
}

QByteArray CompressJPGLossless(ByteSpan pixels, const PixelDescription& layout, int predictor)
{
    // 65535 is the most that the 16-bit size fields of a JPEG frame header can hold.
    RequireWhole(pixels, layout, 65535);
    if (layout.bitsStored < 2 || layout.bitsStored > 16 || predictor < 1 || predictor > 7)
        throw ECodecError(QStringLiteral("Unsupported JPEG data precision"));
    return EncodeLossless(pixels, layout, predictor);
}
