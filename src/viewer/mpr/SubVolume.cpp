/*
 * Turns two fractions of a stack's length into a run of slices, measures their distances, and
 * derives from the density how many slices the volume gets.
 */
#include "viewer/mpr/SubVolume.h"

SubVolume DescribeSubVolume(const SliceStack& stack, double from, double to, double density)
{
    constexpr double kRounding = 1e-9;
    // The stack must not be empty.
    const double whole = stack.back().position;
    const auto isInside = [&](const StackSlice& slice) {
        return slice.position >= whole * (from - kRounding) && slice.position <= whole * (to + kRounding);
    };
    const auto first = std::ranges::find_if(stack, isInside);
    const auto end = std::find_if_not(first, stack.end(), isInside);
    SubVolume part;
    part.count = static_cast<int>(end - first);
    // Leaves all but the count at its defaults; the mean below would divide by zero for a single
    // slice.
    if (part.count < 2)
        return part;

    part.range.first = static_cast<int>(first - stack.begin());
    part.range.last = part.range.first + part.count - 1;
    part.length = (end - 1)->position - first->position;
    part.meanDistance = part.length / (part.count - 1);
    part.smallestDistance = part.length;
    for (auto slice = first + 1; slice != end; ++slice) {
        const double distance = slice->position - (slice - 1)->position;
        part.smallestDistance = std::min(part.smallestDistance, distance);
        part.largestDistance = std::max(part.largestDistance, distance);
    }
    // Five slices over 20 mm have a mean distance of 5, so 40 / 5 - 5 = 3 may be added. Density 0
    // keeps 5, density 1 gives 8, and 0.5 gives 6.5, rounded to the even 6. With two slices
    // nothing can be added.
    const int mostAdded = RoundHalfEven(part.length * 2 / part.meanDistance) - part.count;
    part.range.sliceCount = RoundHalfEven(density * mostAdded + part.count);
    return part;
}
