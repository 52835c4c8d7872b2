// The bits of stored words that belong to no value of the image: older devices keep texts there.
#pragma once

#include "interfaces/PixelDescription.h"

#include <optional>
#include <span>

// The words that stand for no pixel, as the header names them. They may exceed what an image can hold.
struct PaddingWords
{
    std::int64_t value = 0;
    std::int64_t limit = 0; // the other end of a range, else the same
};

class SpareBits
{
public:
    // None when the values fill their words.
    static std::optional<SpareBits> Find(const PixelDescription& layout, const PaddingWords& padding);

    // Blanks letters there, and answers whether there were some. Values that need more bits than their header
    // tells stay: those of a lossy compression, of a wrong header, or around a round picture. Raises EAbort
    // when these can't be told from letters. The words, of 8, 16 or 32 bits, are all those of a frame or
    // more.
    template <class Word> bool Clean(std::span<Word> words) const;

private:
    PixelDescription m_layout;
    PaddingWords m_padding;
};
