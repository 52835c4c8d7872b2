// How stored words hold the values of an image.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <span>

inline std::uint32_t LowestBits(int count)
{
    return std::uint32_t((std::uint64_t{1} << count) - 1);
}

class WordForm
{
public:
    // End is the bit behind the highest one of a value.
    WordForm(int allocated, int stored, int end, bool isSigned)
        : m_allocated(allocated)
        , m_stored(stored)
        , m_end(end)
        , m_value(LowestBits(stored) << (end - stored))
        , m_sign(isSigned ? 1u << (end - 1) : 0)
        , m_above(LowestBits(allocated) & ~LowestBits(end))
    {
    }

    // Devices repeat the sign of a value below zero in the bits above it, or leave them empty. Step leads
    // from a pixel to the one beside it.
    template <class Word> void FindSigns(std::span<const Word> words, int step);

    bool HoldsValue(std::uint32_t word) const
    {
        const std::uint32_t spare = word & ~m_value;
        if ((word & m_sign) == 0)
            return spare == 0;
        return (spare == m_above && m_mayRepeat) || (spare == 0 && m_mayBeEmpty);
    }

    // Without the spare bits. The lowest value is 0.
    std::int64_t ValueOf(std::uint32_t word) const
    {
        return ((word & m_value) ^ m_sign) >> (m_end - m_stored);
    }

    // The value if the bits above belonged to it.
    std::int64_t LongValueOf(std::uint32_t word) const
    {
        const int below = m_end - m_stored;
        if (m_sign == 0 || !m_repeatsSigns)
            return ((word & m_above) >> below) + ValueOf(word);
        const std::int64_t half = std::int64_t{1} << (m_allocated - 1);
        return (((word ^ half) - half) >> below) + (std::int64_t{1} << (m_stored - 1));
    }

    // How far two values may lie apart for pixels beside each other.
    std::int64_t Step() const { return std::max<std::int64_t>((std::int64_t{1} << m_stored) / 4, 1); }
    std::int64_t Noise() const { return (std::int64_t{1} << m_stored) / 32; }

    std::uint32_t Clean(std::uint32_t word) const
    {
        return (word & m_value) | ((word & m_sign) != 0 && m_repeatsSigns ? m_above : 0);
    }

private:
    int m_allocated;
    int m_stored;
    int m_end;
    std::uint32_t m_value;
    std::uint32_t m_sign; // its bit; 0 for unsigned values
    std::uint32_t m_above;
    bool m_repeatsSigns = true; // most values below zero have their sign in the bits above, too
    bool m_mayRepeat = true;
    bool m_mayBeEmpty = true;
};

template <class Word> void WordForm::FindSigns(std::span<const Word> words, int step)
{
    const auto isRepeated = [this](
                                Word word) { return (word & m_sign) != 0 && (word & ~m_value) == m_above; };
    const auto isEmpty = [this](Word word) { return (word & m_sign) != 0 && (word & ~m_value) == 0; };
    const auto repeated = std::ranges::count_if(words, isRepeated);
    const auto empty = std::ranges::count_if(words, isEmpty);
    m_repeatsSigns = repeated >= empty; // most words decide: letters cover the smaller part
    if (empty == 0)
        return;

    // Without a sign above, a value is below zero where it meets zero, or else too high for its header.
    std::int64_t belowZero = 0;
    std::int64_t high = 0;
    for (std::size_t i = step; i < words.size(); ++i) {
        const Word word = words[i];
        const Word before = words[i - step];
        if (isEmpty(word) != isEmpty(before) && ((word | before) & m_above) == 0)
            ++(std::abs(std::int64_t{word} - before) > std::int64_t{m_sign} ? belowZero : high);
    }
    const bool isHigh = high > belowZero;
    // A single bit that some signs have and others haven't is a drawing.
    const bool isDrawing = std::has_single_bit(m_above) && repeated > 0;
    m_repeatsSigns = m_repeatsSigns || isHigh;
    m_mayRepeat = m_repeatsSigns || !isDrawing;
    m_mayBeEmpty = !isHigh && (!m_repeatsSigns || !isDrawing);
}
