// The cosine transform of blocks of 8 x 8 values, for samples of more than 8 bits.
#pragma once

#include <array>
#include <cstdint>

using DctBlock = std::array<float, 64>; // row after row

void ForwardDct(DctBlock& block);
void InverseDct(DctBlock& block);

// The place in a block of each coefficient of the stream's order.
extern const std::array<std::uint8_t, 64> kZigzag;
