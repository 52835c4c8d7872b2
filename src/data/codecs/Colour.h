// Brightness and colour differences turned into red, green and blue.
#pragma once

#include <algorithm>
#include <span>

// Interleaved triples of so many bits, changed in place.
template <class Sample> void YbrToRgb(std::span<Sample> samples, int bits)
{
    const float middle = static_cast<float>(1 << (bits - 1));
    const float highest = 2 * middle - 1;
    const auto limit = [highest](
                           float v) { return static_cast<Sample>(std::clamp(v, 0.0f, highest) + 0.5f); };
    for (std::size_t i = 0; i + 2 < samples.size(); i += 3) {
        const float y = samples[i];
        const float cb = samples[i + 1] - middle;
        const float cr = samples[i + 2] - middle;
        samples[i] = limit(y + 1.402f * cr);
        samples[i + 1] = limit(y - 0.344136f * cb - 0.714136f * cr);
        samples[i + 2] = limit(y + 1.772f * cb);
    }
}
