/*
 * Finds which values a frame uses, derives a linear mapping from them or from the declared bits,
 * and applies it to the samples in place. Frames are rewritten through a table with an entry for
 * each possible word, so the arithmetic is done once per word and not per pixel.
 * RescaleSampleValue serves both frames and header elements, which keeps the two in step.
 */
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
    // Both pointers share one buffer. It works from front to back because a target sample is never
    // wider than a source sample, so no unread sample is overwritten.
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

// kNone is neutral here: its minimum is the largest int and its maximum the smallest, so the other
// range comes out unchanged.
PixelRange Joined(const PixelRange& one, const PixelRange& other)
{
    return {std::min(one.minimum, other.minimum), std::max(one.maximum, other.maximum)};
}

}

std::int64_t MinSampleValue(int bits, bool isSigned)
{
    // For 12 signed bits the range is -2047 to 2046, for 12 unsigned bits 0 to 4095.
    return isSigned ? 1 - (std::int64_t{1} << (bits - 1)) : 0;
}

std::int64_t MaxSampleValue(int bits, bool isSigned)
{
    return isSigned ? (std::int64_t{1} << (bits - 1)) - 2 : (std::int64_t{1} << bits) - 1;
}

SampleMapping MapDeclaredRange(int bits, bool isSigned, int targetBits)
{
    // The smaller bit count sets the target, so 8 bits mapped for 12 stay within 0 to 255 and
    // aren't stretched.
    return {MinSampleValue(bits, isSigned), MaxSampleValue(bits, isSigned),
        MaxSampleValue(std::min(bits, targetBits), false)};
}

SampleMapping MapUsedRange(const PixelRange& used, int targetBits)
{
    // At least one step, or a frame of a single value would lead to a division by zero. Values
    // from 100 to 1123 have 1023 steps, which fit in 12 bits and stay 1 apart. From 0 to 65535 the
    // target ends at 4095, with about 16 values to a step.
    const std::int64_t steps = std::max(used.maximum - used.minimum, 1);
    return {used.minimum, used.minimum + steps, std::min(steps, MaxSampleValue(targetBits, false))};
}

int RescaleSampleValue(const SampleMapping& mapping, std::int64_t value)
{
    const auto target = static_cast<double>(mapping.targetHighest);
    const auto range = static_cast<double>(mapping.highest - mapping.lowest);
    // Clamping catches what lies outside the mapping, such as the left out -2048 of 12 signed
    // bits, which becomes 0, or padding that SetPadding has widened.
    return RoundHalfEven(
        std::clamp(target * static_cast<double>(value - mapping.lowest) / range, 0.0, target));
}

PixelRange UsedValues::All() const
{
    // Padding belongs to the range, or it would be clamped onto the nearest image value.
    return Joined(image, padding);
}

void UsedValues::Add(const UsedValues& others)
{
    image = Joined(image, others.image);
    padding = Joined(padding, others.padding);
}

UsedValues FindUsedValues(
    std::span<std::uint8_t> frame, const PixelDescription& layout, const std::optional<PixelRange>& padding)
{
    const SampleBits bits(layout);
    // Marks the words that occur and interprets each of them once afterwards, however many pixels
    // share it. Both ends of the padding count as padding.
    std::vector<std::uint8_t> isUsed(0x10000);
    const auto mark = [&]<class Word>(Word) {
        const auto* words = reinterpret_cast<const Word*>(frame.data());
        for (std::size_t i = 0; i < frame.size() / sizeof(Word); ++i)
            isUsed[words[i]] = true;
    };
    layout.BytesPerSample() == 1 ? mark(std::uint8_t()) : mark(std::uint16_t());

    UsedValues used;
    for (std::size_t word = 0; word < isUsed.size(); ++word)
        if (isUsed[word]) {
            const int value = bits.Value(static_cast<int>(word));
            const bool isPadding = padding && value >= padding->minimum && value <= padding->maximum;
            PixelRange& range = isPadding ? used.padding : used.image;
            range = Joined(range, {value, value});
        }
    return used;
}

void ReduceFrameBits(std::span<std::uint8_t> frame, const PixelDescription& layout,
    const SampleMapping& mapping, int targetBits)
{
    MapFrame(frame, layout, targetBits <= 8, [&](int value) { return RescaleSampleValue(mapping, value); });
}

void CleanSamples(std::span<std::uint8_t> frame, const PixelDescription& layout)
{
    // The word size stays the same. Negative values keep their sign in the bits above: -1 becomes
    // 0xFFFF in a word of 16 bits.
    MapFrame(frame, layout, false, [](int value) { return value; });
}
