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

    int BytesPerSample() const { return (bitsAllocated + 7) / 8; }
    std::int64_t PixelCount() const { return std::int64_t{rows} * columns; }
    std::int64_t FrameSize() const { return PixelCount() * samplesPerPixel * BytesPerSample(); }
};
