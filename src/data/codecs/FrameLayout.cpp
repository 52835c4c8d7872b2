/*
 * Reorders samples between planes and triples, and adapts decoded pixels to the description of a
 * data set. FitPicture first refuses pictures of another shape, then widens bytes to words, then
 * corrects sign or range, and last splits the pixels into planes. The order matters: sign, range
 * and planes are handled in the sample size of the description, which the pixels have only after
 * widening. The helpers are templates over 8 and 16 bit samples, chosen by the bytes per sample.
 */
#include "data/codecs/FrameLayout.h"

#include <algorithm>

namespace {

constexpr std::size_t kPlanes = 3;

template <class Sample> std::span<Sample> SamplesOf(TPixelBlock& block)
{
    return {reinterpret_cast<Sample*>(block.Bytes().data()), block.Size() / sizeof(Sample)};
}

template <class Sample> void Interleave(std::span<const Sample> planes, std::span<Sample> pixels)
{
    // With 2 pixels count is 2, and the planes R0 R1 G0 G1 B0 B1 become R0 G0 B0 R1 G1 B1: G1
    // moves from 1 * 2 + 1 = 3 to 1 * 3 + 1 = 4.
    const std::size_t count = planes.size() / kPlanes;
    for (std::size_t i = 0; i < count; ++i)
        for (std::size_t plane = 0; plane < kPlanes; ++plane)
            pixels[i * kPlanes + plane] = planes[plane * count + i];
}

template <class Sample> void Separate(std::span<const Sample> pixels, std::span<Sample> planes)
{
    const std::size_t count = planes.size() / kPlanes;
    for (std::size_t i = 0; i < count; ++i)
        for (std::size_t plane = 0; plane < kPlanes; ++plane)
            planes[plane * count + i] = pixels[i * kPlanes + plane];
}

// Calls use with the samples of both blocks.
template <class Use> PixelBlockPtr Rearrange(const TPixelBlock& source, int bytesPerSample, Use use)
{
    // A second block is needed, because in place a sample would overwrite another that hasn't been
    // moved yet.
    auto target = std::make_shared<TPixelBlock>(source.Size());
    if (bytesPerSample == 1)
        use(source.Bytes(), target->Bytes());
    else
        use(source.Words(), target->Words());
    return target;
}

PixelBlockPtr Widen(const TPixelBlock& bytes, bool isSigned)
{
    auto words = std::make_shared<TPixelBlock>(bytes.Size() * 2);
    std::ranges::transform(bytes.Bytes(), words->Words().begin(), [isSigned](std::uint8_t value) {
        // A signed 0xFF is -1 and becomes 0xFFFF, an unsigned one becomes 0x00FF.
        return isSigned ? static_cast<std::uint16_t>(static_cast<std::int8_t>(value)) : value;
    });
    return words;
}

// Lossy coding may carry a value over the end of its range, where it would wrap round and show as a speck.
template <class Sample> void LimitTo(std::span<Sample> samples, int bits)
{
    const auto highest = static_cast<Sample>((1 << bits) - 1);
    for (Sample& sample : samples)
        sample = std::min(sample, highest);
}

// Gives values their sign back that were compressed as if they had none.
template <class Sample> void ExtendSign(std::span<Sample> samples, int bits)
{
    const int half = 1 << (bits - 1);
    // The mask drops whatever lies above the stored bits. With 12 bits half is 2048: 0xFFF turns
    // into 2047 - 2048 = -1, while 0x7FF turns into 4095 - 2048 and stays 2047.
    for (Sample& sample : samples)
        sample = static_cast<Sample>(((sample & (2 * half - 1)) ^ half) - half);
}

template <class Sample>
void FitValues(std::span<Sample> samples, const DecodedPicture& picture, const PixelDescription& expected)
{
    const PixelDescription& actual = picture.layout;
    // The depths must be equal, since the sign is looked for in the top one of the stream's own
    // bits.
    if (expected.isSigned && !actual.isSigned && actual.bitsStored == expected.bitsStored)
        ExtendSign(samples, actual.bitsStored);
    else if (!expected.isSigned && !picture.isExact && actual.bitsStored > expected.bitsStored)
        LimitTo(samples, expected.bitsStored);
}

}

PixelBlockPtr InterleavePlanes(const TPixelBlock& planes, int bytesPerSample)
{
    return Rearrange(planes, bytesPerSample, [](auto source, auto target) { Interleave(source, target); });
}

PixelBlockPtr SeparatePlanes(const TPixelBlock& pixels, int bytesPerSample)
{
    return Rearrange(pixels, bytesPerSample, [](auto source, auto target) { Separate(source, target); });
}

PixelBlockPtr FitPicture(DecodedPicture picture, const PixelDescription& expected)
{
    const PixelDescription& actual = picture.layout;
    if (actual.rows != expected.rows || actual.columns != expected.columns
        || actual.samplesPerPixel != expected.samplesPerPixel
        || actual.BytesPerSample() > expected.BytesPerSample() || expected.BytesPerSample() > 2)
        throw ECodecError(QStringLiteral("The compressed picture isn't the one that the header describes."));

    if (actual.BytesPerSample() < expected.BytesPerSample())
        picture.pixels = Widen(*picture.pixels, actual.isSigned);
    // Unless the pixels were widened, this changes the very block that the caller's picture points
    // to.
    if (expected.BytesPerSample() == 1)
        FitValues(SamplesOf<std::uint8_t>(*picture.pixels), picture, expected);
    else
        FitValues(SamplesOf<std::uint16_t>(*picture.pixels), picture, expected);
    if (expected.samplesPerPixel == 3 && expected.planarConfiguration == 1)
        return SeparatePlanes(*picture.pixels, expected.BytesPerSample());
    return picture.pixels;
}
