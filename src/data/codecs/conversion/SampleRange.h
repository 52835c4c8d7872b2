// Maps the values of a frame to the smaller, unsigned range that lossy JPEG can hold.
#pragma once

#include "interfaces/FrameFacts.h"
#include "interfaces/PixelDescription.h"

#include <cstdint>
#include <limits>
#include <span>

// The ends of the range that is mapped. The outermost signed values are left out.
std::int64_t MinSampleValue(int bits, bool isSigned);
std::int64_t MaxSampleValue(int bits, bool isSigned);

// The values from lowest to highest become those from 0 to targetHighest.
struct SampleMapping
{
    std::int64_t lowest = 0;
    std::int64_t highest = 0;
    std::int64_t targetHighest = 0;

    double Step() const { return static_cast<double>(highest - lowest) / static_cast<double>(targetHighest); }
};

// Maps all values that can be stored in so many bits.
SampleMapping MapDeclaredRange(int bits, bool isSigned, int targetBits);
// Maps the values in use only. They keep their steps when the target holds as many.
SampleMapping MapUsedRange(const PixelRange& used, int targetBits);

// Halves go to the even neighbour.
int RescaleSampleValue(const SampleMapping& mapping, std::int64_t value);

// The values that pixels have.
struct UsedValues
{
    static constexpr PixelRange kNone = {std::numeric_limits<int>::max(), std::numeric_limits<int>::min()};

    PixelRange image = kNone;
    PixelRange padding = kNone;

    PixelRange All() const;
    void Add(const UsedValues& others);
};
UsedValues FindUsedValues(
    std::span<std::uint8_t> frame, const PixelDescription& layout, const std::optional<PixelRange>& padding);

// Rewrites the samples in place. Up to 8 target bits they take one byte each and fill the front of the frame.
void ReduceFrameBits(std::span<std::uint8_t> frame, const PixelDescription& layout,
    const SampleMapping& mapping, int targetBits);

// Leaves only the value of each sample, in the lowest bits of its word. What other programs keep above it
// goes.
void CleanSamples(std::span<std::uint8_t> frame, const PixelDescription& layout);
