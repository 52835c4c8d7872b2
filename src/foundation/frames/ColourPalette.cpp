#include "foundation/frames/ColourPalette.h"

#include <algorithm>
#include <iterator>

QRgb ColourPalette::At(int value) const
{
    const std::int64_t index = std::int64_t{value} - first;
    return colours[std::clamp<std::int64_t>(index, 0, std::ssize(colours) - 1)];
}
