/*
 * Turns the stored bytes of one frame into pixels laid out as the data set describes them. A
 * transfer syntax is looked up in a table to get a codec, and DecodeFrame branches on that codec.
 * JPEG and JPEG 2000 streams carry their own size, so it is compared with the description before
 * the costly decoding, and FitPicture then adapts the samples. For raw and bzip frames the
 * description alone says how many bytes they must give.
 */
#include "data/codecs/FrameCodec.h"

#include "data/codecs/FrameLayout.h"
#include "data/codecs/Jpeg2000Codec.h"
#include "data/codecs/JpegCodec.h"
#include "data/codecs/PrivateCompression.h"

namespace {

constexpr std::pair<const char*, FrameCodec> kCodecs[] = {
    {syntax::ImplicitLittleEndian, FrameCodec::None},
    {syntax::ExplicitLittleEndian, FrameCodec::None},
    {syntax::ExplicitBigEndian, FrameCodec::None},
    {syntax::PrivateBzip, FrameCodec::Bzip},
    {syntax::JpegBaseline, FrameCodec::Jpeg},
    {syntax::JpegExtended, FrameCodec::Jpeg},
    {syntax::JpegLossless, FrameCodec::Jpeg},
    {syntax::JpegLosslessFirst, FrameCodec::Jpeg},
    {syntax::Jpeg2000Lossless, FrameCodec::Jpeg2000},
    {syntax::Jpeg2000, FrameCodec::Jpeg2000},
};

// A longer stream is accepted and its surplus ignored, such as a padding byte behind a frame of
// odd size; a shorter one is refused before anything is allocated.
PixelBlockPtr CopyFrame(ByteSpan stream, const PixelDescription& expected)
{
    if (static_cast<std::int64_t>(stream.size()) < expected.FrameSize())
        throw EStreamCutOff();
    auto pixels = std::make_shared<TPixelBlock>(expected.FrameSize());
    std::ranges::copy(stream.first(pixels->Size()), pixels->Bytes().begin());
    return pixels;
}

// The comparison is exact, so YBR_FULL_422 counts as Unknown and not as YBR_FULL.
JpegColour ColourOf(const PixelDescription& expected)
{
    const QString& label = expected.photometricInterpretation;
    return label == u"RGB"     ? JpegColour::Rgb
        : label == u"YBR_FULL" ? JpegColour::AsStored
                               : JpegColour::Unknown;
}

// A damaged header must not make us fill gigabytes before the picture turns out to be another one.
void RequireSize(int columns, int rows, const PixelDescription& expected)
{
    if (columns != expected.columns || rows != expected.rows)
        throw ECodecError(QStringLiteral("The compressed picture isn't the one that the header describes."));
}

}

std::optional<FrameCodec> FindFrameCodec(const QString& transferSyntax)
{
    for (const auto& [uid, codec] : kCodecs)
        if (transferSyntax == QLatin1String(uid))
            return codec;
    return {};
}

// An unknown syntax gives false too, so false alone doesn't prove that a frame is lossless.
bool IsLossySyntax(const QString& transferSyntax)
{
    constexpr const char* lossy[] = {syntax::JpegBaseline, syntax::JpegExtended, syntax::Jpeg2000};
    return std::ranges::any_of(lossy, [&](const char* uid) { return transferSyntax == QLatin1String(uid); });
}

PixelBlockPtr DecodeFrame(FrameCodec codec, ByteSpan stream, const PixelDescription& expected, int threads)
{
    switch (codec) {
    case FrameCodec::Bzip: {
        // The size comes from the description alone, so it is checked before the block is
        // allocated.
        RequireMemoryFor(expected);
        auto pixels = std::make_shared<TPixelBlock>(expected.FrameSize());
        if (ExpandBzipFrame(stream, pixels->Bytes()) < pixels->Size())
            throw EStreamCutOff();
        return pixels;
    }
    case FrameCodec::Jpeg: {
        const JpegHeader header = ReadJPEGHeaderInfo(stream);
        RequireSize(header.width, header.height, expected);
        return FitPicture(DecompressJPGImage(stream, ColourOf(expected)), expected);
    }
    case FrameCodec::Jpeg2000: {
        const PixelDescription header = ReadJPEG2KHeader(stream);
        RequireSize(header.columns, header.rows, expected);
        return FitPicture(DecompressJPEG2K(stream, threads), expected);
    }
    default:
        return CopyFrame(stream, expected);
    }
}
