#include "data/codecs/jpeg/Dct.h"

#include <cmath>
#include <numbers>

const std::array<std::uint8_t, 64> kZigzag = {0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5, 12, 19,
    26, 33, 40, 48, 41, 34, 27, 20, 13, 6, 7, 14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30,
    37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

namespace {

// Row u holds the cosine wave of frequency u.
std::array<DctBlock, 2> MakeWaves()
{
    std::array<DctBlock, 2> waves;
    for (int u = 0; u < 8; ++u)
        for (int x = 0; x < 8; ++x) {
            const double scale = u == 0 ? std::sqrt(0.125) : 0.5;
            const double wave = scale * std::cos((2 * x + 1) * u * std::numbers::pi / 16);
            waves[0][u * 8 + x] = static_cast<float>(wave);
            waves[1][x * 8 + u] = static_cast<float>(wave);
        }
    return waves;
}

const std::array<DctBlock, 2>& Waves()
{
    static const std::array<DctBlock, 2> waves = MakeWaves();
    return waves;
}

// The transposed product of a and b. The inner loop runs over a whole row, which the compiler turns into a
// few vector instructions.
void MultiplyTransposed(const DctBlock& a, const DctBlock& b, DctBlock& result)
{
    for (int row = 0; row < 8; ++row) {
        float sums[8] = {};
        for (int k = 0; k < 8; ++k)
            for (int column = 0; column < 8; ++column)
                sums[column] += a[row * 8 + k] * b[k * 8 + column];
        for (int column = 0; column < 8; ++column)
            result[column * 8 + row] = sums[column];
    }
}

void Transform(DctBlock& block, const DctBlock& waves)
{
    DctBlock half;
    MultiplyTransposed(waves, block, half);
    MultiplyTransposed(waves, half, block);
}

}

void ForwardDct(DctBlock& block)
{
    Transform(block, Waves()[0]);
}

void InverseDct(DctBlock& block)
{
    Transform(block, Waves()[1]);
}
