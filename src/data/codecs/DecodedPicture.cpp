/*
 * Fills in the description of a decoded picture from its size, samples and depth, and refuses
 * descriptions whose memory would be out of all proportion.
 */
#include "data/codecs/DecodedPicture.h"

PixelDescription DescribePicture(int columns, int rows, int samples, int precision)
{
    PixelDescription layout;
    layout.rows = rows;
    layout.columns = columns;
    layout.samplesPerPixel = samples;
    layout.bitsAllocated = precision <= 8 ? 8 : 16;
    layout.bitsStored = precision;
    layout.highBit = precision - 1;
    layout.photometricInterpretation = samples == 1 ? QStringLiteral("MONOCHROME2")
        : samples == 3                              ? QStringLiteral("RGB")
                                                    : QStringLiteral("UNKNOWN");
    return layout;
}

void RequireMemoryFor(const PixelDescription& layout)
{
    // 2^28 samples are 512 MiB at two bytes each: 16384 x 16384 grey pixels just pass, the same in
    // RGB don't.
    constexpr std::int64_t kMostSamples = std::int64_t{1} << 28;
    if (layout.PixelCount() * layout.samplesPerPixel > kMostSamples)
        throw ECodecError(QStringLiteral("The compressed picture is too large."));
}
