// The bits of stored words that belong to no value of the image: older devices keep texts there.
#pragma once

#include "interfaces/PixelDescription.h"

#include <optional>
#include <span>

// What the header tells of words that hold more or less than a value.
struct SpecialWords
{
    std::int64_t padding = 0;      // stands for no pixel, and may exceed what an image can hold
    std::int64_t paddingLimit = 0; // other end of a range of paddings; without one the same value
    std::uint32_t overlays = 0;    // bits in which something is drawn
};

class SpareBits
{
public:
    // None when the values fill their words.
    static std::optional<SpareBits> Find(const PixelDescription& layout, const SpecialWords& special);

    // Blanks letters there, and answers whether there were some. Values that need more bits than their header
    // tells stay: those of a lossy compression, of a wrong header, or around a round picture. Raises EAbort
    // when these can't be told from letters. The words, of 8, 16 or 32 bits, are all those of a frame or
    // more.
    template <class Word> bool Clean(std::span<Word> words) const;

private:
    template <class Word> bool RemoveOverlays(std::span<Word> words, std::uint32_t above) const;

    PixelDescription m_layout;
    SpecialWords m_special;
};
