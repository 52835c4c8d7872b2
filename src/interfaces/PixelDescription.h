// How the pixels of a frame are laid out. Codecs return blocks that fit it; everyone else reads them by it.
#pragma once

#include <QString>

#include <cstdint>

struct PixelDescription
{
    int rows = 0;
    int columns = 0;
    int samplesPerPixel = 1;
    int bitsAllocated = 0;
    int bitsStored = 0;
    int highBit = 0;
    bool isSigned = false;
    int planarConfiguration = 0; // 1: one plane a sample
    QString photometricInterpretation;

    // Several values a pixel, or one that is the number of a colour.
    bool IsColour() const
    {
        return samplesPerPixel > 1 || photometricInterpretation == QLatin1String("PALETTE COLOR");
    }

    int BytesPerSample() const { return (bitsAllocated + 7) / 8; }
    std::int64_t PixelCount() const { return std::int64_t{rows} * columns; }
    std::int64_t FrameSize() const { return PixelCount() * samplesPerPixel * BytesPerSample(); }

    // What an uncompressed frame takes where there are length bytes for it: colours may be stored once for
    // each two pixels.
    std::int64_t StoredFrameSize(std::int64_t length) const
    {
        const bool inPairs = photometricInterpretation == QLatin1String("YBR_FULL_422")
            && samplesPerPixel == 3 && bitsAllocated == 8 && length < FrameSize();
        return inPairs ? (PixelCount() + 1) / 2 * 4 : FrameSize();
    }
};
