/*
 * Computes pi as 16 arctan(1/5) - 4 arctan(1/239) in fixed-point numbers of 32-bit words, highest
 * word first. PiFraction sums both series in one number, then cuts off the whole part and the
 * spare words.
 */
#include "foundation/crypto/PiTable.h"

#include <algorithm>

namespace {

// A number below 16, the whole part first, then words of its fraction.
using Number = std::vector<std::uint32_t>;

bool Divide(Number& number, std::uint32_t divisor)
{
    std::uint64_t rest = 0;
    bool isZero = true;
    for (std::uint32_t& word : number) {
        // The rest stays below the divisor, so the quotient fits into 32 bits.
        rest = (rest << 32) | word;
        word = static_cast<std::uint32_t>(rest / divisor);
        rest %= divisor;
        isZero &= word == 0;
    }
    return !isZero;
}

void AddOrSubtract(Number& sum, const Number& number, bool add)
{
    std::int64_t carry = 0;
    for (std::size_t i = sum.size(); i-- > 0;) {
        carry += add ? std::int64_t(sum[i]) + number[i] : std::int64_t(sum[i]) - number[i];
        sum[i] = static_cast<std::uint32_t>(carry);
        // Leaves 1, 0 or -1 for the next higher word: 0 - 1 stores FFFFFFFF and borrows 1.
        carry >>= 32;
    }
}

// Adds factor * arctan(1 / divisor), or subtracts it.
void AddArcTangent(Number& sum, std::uint32_t factor, std::uint32_t divisor, bool add)
{
    Number power(sum.size());
    power[0] = factor;
    Divide(power, divisor);
    // The terms are factor / (n * divisor^n) for n = 1, 3, 5 and so on with alternating signs,
    // until one is too small for the words.
    for (std::uint32_t n = 1;; n += 2, add = !add) {
        Number term = power;
        if (!Divide(term, n))
            return;
        AddOrSubtract(sum, term, add);
        Divide(power, divisor * divisor);
    }
}

}

std::vector<std::uint32_t> PiFraction(std::size_t words)
{
    constexpr std::size_t kSpare = 2; // for what the divisions round off
    Number pi(1 + words + kSpare);
    AddArcTangent(pi, 16, 5, true);
    AddArcTangent(pi, 4, 239, false);
    return {pi.begin() + 1, pi.begin() + 1 + static_cast<std::ptrdiff_t>(words)};
}
