#include "data/codecs/conversion/SampleRange.h"

#include "foundation/frames/SampleBits.h"
#include "interfaces/Geometry.h"

#include <algorithm>
#include <vector>

namespace {

// Replaces each sample by what map holds for it. The target may be the front of the source.
template <class Source, class Target>
void MapSamples(std::span<std::uint8_t> frame, const std::vector<std::uint16_t>& map)
{
    const auto* source = reinterpret_cast<const Source*>(frame.data());
    auto* target = reinterpret_cast<Target*>(frame.data());
    const std::size_t count = frame.size() / sizeof(Source);
    for (std::size_t i = 0; i < count; ++i)
        target[i] = static_cast<Target>(map[source[i]]);
}

template <class MakeValue>
void MapFrame(
    std::span<std::uint8_t> frame, const PixelDescription& layout, bool toBytes, MakeValue makeValue)
{
    const SampleBits bits(layout);
    std::vector<std::uint16_t> map(layout.BytesPerSample() == 1 ? 0x100 : 0x10000);
    for (std::size_t word = 0; word < map.size(); ++word)
        map[word] = static_cast<std::uint16_t>(makeValue(bits.Value(static_cast<int>(word))));

    if (layout.BytesPerSample() == 1)
        MapSamples<std::uint8_t, std::uint8_t>(frame, map);
    else if (toBytes)
        MapSamples<std::uint16_t, std::uint8_t>(frame, map);
    else
        MapSamples<std::uint16_t, std::uint16_t>(frame, map);
}

}

std::int64_t MinSampleValue(int bits, bool isSigned)
{
    return isSigned ? 1 - (std::int64_t{1} << (bits - 1)) : 0;
}

std::int64_t MaxSampleValue(int bits, bool isSigned)
{
    return isSigned ? (std::int64_t{1} << (bits - 1)) - 2 : (std::int64_t{1} << bits) - 1;
}

int RescaleSampleValue(int bits, std::int64_t value, bool isSigned, int targetBits)
{
    const double lowest = static_cast<double>(MinSampleValue(bits, isSigned));
    const double highest = static_cast<double>(MaxSampleValue(bits, isSigned));
    const double target = static_cast<double>(MaxSampleValue(std::min(bits, targetBits), false));
    return RoundHalfEven(std::clamp(target * (value - lowest) / (highest - lowest), 0.0, target));
}

void ReduceFrameBits(std::span<std::uint8_t> frame, const PixelDescription& layout, int targetBits)
{
    MapFrame(frame, layout, targetBits <= 8,
        [&](int value) { return RescaleSampleValue(layout.bitsStored, value, layout.isSigned, targetBits); });
}

void CleanSamples(std::span<std::uint8_t> frame, const PixelDescription& layout)
{
    MapFrame(frame, layout, false, [](int value) { return value; });
}
