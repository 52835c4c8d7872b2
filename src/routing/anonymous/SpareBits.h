// The bits of stored words that belong to no value of the image: older devices keep texts there.
#pragma once

#include "interfaces/PixelDescription.h"

#include <bit>
#include <optional>
#include <span>

class SpareBits
{
public:
    // None when the values fill their words. Padding is the value that stands for no pixel.
    static std::optional<SpareBits> Find(const PixelDescription& layout, std::int64_t padding);

    // Blanks them, and answers whether there was something. The words are all those of a frame or more.
    template <class Word> bool Clean(std::span<Word> words) const;

private:
    // How the words use their spare bits. Devices repeat the sign of a value below zero in the bits above it,
    // or leave them empty.
    struct Uses
    {
        std::int64_t signs = 0;
        std::int64_t emptySigns = 0;
        std::int64_t others = 0;
    };
    template <class Word> Uses Count(std::span<const Word> words) const;

    std::uint32_t m_value = 0;
    std::uint32_t m_sign = 0; // none of unsigned values
    std::uint32_t m_above = 0;
    std::uint32_t m_padding = 0;
};

template <class Word> SpareBits::Uses SpareBits::Count(std::span<const Word> words) const
{
    Uses uses;
    for (const Word word : words) {
        if (word == m_padding) // may lie outside of what an image can hold, so that nothing is like it
            continue;
        const std::uint32_t spare = word & ~m_value;
        if ((word & m_sign) != 0 && spare == m_above)
            ++uses.signs;
        else if (spare != 0)
            ++uses.others;
        else if ((word & m_sign) != 0)
            ++uses.emptySigns;
    }
    return uses;
}

template <class Word> bool SpareBits::Clean(std::span<Word> words) const
{
    const Uses uses = Count<Word>(words);
    // A single bit that some signs have and others haven't is a drawing.
    const bool isDrawing = std::has_single_bit(m_above) && uses.signs > 0 && uses.emptySigns > 0;
    if (uses.others == 0 && !isDrawing)
        return false;
    const std::uint32_t aboveSign =
        uses.signs >= uses.emptySigns ? m_above : 0; // letters cover the smaller part
    for (Word& word : words)
        if (word != m_padding)
            word = Word((word & m_value) | ((word & m_sign) != 0 ? aboveSign : 0));
    return true;
}
