// DICOM tags as 32-bit numbers: group in the high 16 bits, element in the low ones.
#pragma once

#include <cstdint>

using DicomTag = std::uint32_t;

constexpr DicomTag MakeTag(std::uint16_t group, std::uint16_t element)
{
    return static_cast<DicomTag>(group) << 16 | element;
}

constexpr std::uint16_t TagGroup(DicomTag tag)
{
    return static_cast<std::uint16_t>(tag >> 16);
}

constexpr std::uint16_t TagElement(DicomTag tag)
{
    return static_cast<std::uint16_t>(tag);
}

// Odd groups belong to the makers of devices.
constexpr bool IsPrivate(DicomTag tag)
{
    return (tag & 0x00010000) != 0;
}

// Every tag of the standard by its keyword, and those of the program itself.
namespace tag {
#include "foundation/dicom/TagNames.inc"
}
