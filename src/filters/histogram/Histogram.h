// How often each value occurs in an image.
#pragma once

#include "interfaces/Buffers.h"
#include "interfaces/FrameFacts.h"

// One count for each value of a 16-bit picture. Signed pixels are raised by 32768 there, so that all values
// stand in their order.
using HistogramCounts = std::vector<std::uint32_t>;

HistogramCounts CountValues(IImgBuffer& picture);

// Places among the counts, both included.
struct HistogramRange
{
    int low = 0;
    int high = 65535;

    friend bool operator==(const HistogramRange&, const HistogramRange&) = default;
};

// The values that the image itself has. Single pixels at both ends don't count, nor does a background that
// stands out at the lowest values.
HistogramRange FindValueRange(const HistogramCounts& counts, bool isSigned);

// The values between black and white. Ends outside of the counts are possible.
HistogramRange FindWindow(const GreyWindow& window, const Rescale& rescale, bool isSigned);
