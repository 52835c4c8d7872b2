// The digits of pi, which ciphers take as numbers that nobody chose.
#pragma once

#include <cstdint>
#include <vector>

// The first words of pi's binary fraction: 243F6A88, 85A308D3, ...
std::vector<std::uint32_t> PiFraction(std::size_t words);
