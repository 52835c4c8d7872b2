// Where the value lies in a stored sample.
#pragma once

#include "interfaces/PixelDescription.h"

#include <algorithm>

struct SampleBits
{
    explicit SampleBits(const PixelDescription& d)
        : shift(std::max(d.highBit - d.bitsStored + 1, 0))
        , mask((1 << d.bitsStored) - 1)
        , half(d.isSigned ? 1 << (d.bitsStored - 1) : 0)
    {
    }

    int Value(int stored) const { return (((stored >> shift) + half) & mask) - half; }

    int shift;
    int mask;
    int half; // half the range of signed samples; 0 for unsigned ones
};
