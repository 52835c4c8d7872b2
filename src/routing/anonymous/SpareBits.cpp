#include "routing/anonymous/SpareBits.h"

#include <algorithm>

std::optional<SpareBits> SpareBits::Find(const PixelDescription& layout, std::int64_t padding)
{
    const int allocated = layout.bitsAllocated;
    const int stored = layout.bitsStored;
    const bool isWord = allocated == 8 || allocated == 16 || allocated == 32;
    if (!isWord || stored < 1 || stored >= allocated || layout.highBit >= allocated)
        return {};
    const auto lowest = [](int count) { return std::uint32_t((std::uint64_t{1} << count) - 1); };
    const int end = std::max(layout.highBit + 1, stored); // some headers don't tell the highest bit
    SpareBits bits;
    bits.m_value = lowest(stored) << (end - stored);
    bits.m_sign = layout.isSigned ? 1u << (end - 1) : 0;
    bits.m_above = lowest(allocated) & ~lowest(end);
    bits.m_padding = std::uint32_t(padding) & lowest(allocated);
    return bits;
}
