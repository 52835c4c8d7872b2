// Sharpens 16-bit pictures.
#pragma once

#include "interfaces/Buffers.h"
#include "interfaces/ToneCurve.h"

// What differs from the blurred picture is raised.
struct UnsharpMask
{
    int kernel = 1;      // pixels across the square whose mean counts as blurred; an even one grows by one
    double gain = 1;     // of the differences
    double limit = 4095; // raised differences from here on are left out: edges keep their shape
    // How much smaller differences get: its height at 0 for the limit, at 1 for the least
    ToneCurve curve{};
};

// Source and destination are different buffers of the same size.
void ApplyUnsharpMask(const UnsharpMask& mask, IImgBuffer& source, IImgBuffer& destination);
