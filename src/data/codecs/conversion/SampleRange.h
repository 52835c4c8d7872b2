// Maps the values of a frame to the smaller, unsigned range that lossy JPEG can hold.
#pragma once

#include "interfaces/PixelDescription.h"

#include <cstdint>
#include <span>

// The ends of the range that is mapped. The outermost signed values are left out.
std::int64_t MinSampleValue(int bits, bool isSigned);
std::int64_t MaxSampleValue(int bits, bool isSigned);

// A value of so many bits in the range of the target. Halves go to the even neighbour.
int RescaleSampleValue(int bits, std::int64_t value, bool isSigned, int targetBits);

// Rewrites the samples in place. Up to 8 target bits they take one byte each and fill the front of the frame.
void ReduceFrameBits(std::span<std::uint8_t> frame, const PixelDescription& layout, int targetBits);

// The values of all samples in the lowest bits of their words, without what other programs keep above.
void CleanSamples(std::span<std::uint8_t> frame, const PixelDescription& layout);
