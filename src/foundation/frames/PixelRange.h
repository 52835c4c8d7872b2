// The lowest and highest value of grey pictures, and the range with which a new picture is shown.
#pragma once

#include "interfaces/FrameFacts.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

// How the display range is estimated, as set up for the scanner. Zero switches a value off.
struct DisplayRangeOptions
{
    int pixelCountDivisor = 0; // below 100: the program's own threshold
    int lowPercent = 0;
    int lowDivisor = 0;
    int highPercent = 0;
    int highDivisor = 0;
};

// The options hold for the whole program.
void SetDisplayRangeOptions(const DisplayRangeOptions& options);
DisplayRangeOptions GetDisplayRangeOptions();

// Counts the values of a picture, row by row while they are in the cache.
class TPixelLevels
{
public:
    // Only the lowest bits count for the plain range. Without a histogram there is no estimate. Padding isn't
    // counted.
    TPixelLevels(int bitsStored, bool withHistogram, std::optional<PixelRange> padding = {});

    void Add(std::span<const std::uint16_t> values);
    // Another thread may count a part of the picture in levels of its own, which are added here.
    TPixelLevels MakeEmpty() const { return {m_bitsStored, m_withHistogram, m_padding}; }
    void Add(const TPixelLevels& part);
    bool IsEmpty() const { return m_count == 0; }

    // The lowest and highest value. Without any value the minimum is the largest number.
    PixelRange GetPlainRange() const;
    // Leaves out rare values at both ends, so that a radiograph opens with a sensible window; the plain range
    // when that leaves too little.
    PixelRange EstimateDisplayRange(const DisplayRangeOptions& options = GetDisplayRangeOptions()) const;

private:
    static constexpr int kBins = 1024;
    static constexpr int kLanes =
        4; // neighbours are often equal: counted apart they don't wait for each other

    int Shift() const { return std::max(m_bitsStored - 10, 0); }
    void Count(std::span<const std::uint16_t> values);

    int m_bitsStored;
    bool m_withHistogram;
    std::optional<PixelRange> m_padding;
    std::uint16_t m_minimum = 0xFFFF;
    std::uint16_t m_maximum = 0;
    std::int64_t m_count = 0;
    std::array<std::array<std::uint32_t, kBins>, kLanes> m_bins{};
};

// The range of a whole picture, refined to a display range on request.
PixelRange GetMinMaxPixelValue(std::span<const std::uint16_t> values, int bitsStored, bool refine);

// Whether every pixel has the same colour. Samples of one byte, one or three a pixel; false for anything
// else.
bool ImageConsistsOfOneColorOnly(
    std::span<const std::uint8_t> data, int rows, int columns, int samplesPerPixel);
