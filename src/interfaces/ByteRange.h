#pragma once

#include <cstdint>

// A run of bytes of a file.
struct ByteRange
{
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
};
