/*
 * Counts the values of a 16-bit picture and finds two ranges among them: the one the picture
 * really uses, and the one a grey window covers. Both ranges are places among the counts, so they
 * can be compared directly.
 */
#include "filters/histogram/Histogram.h"

#include "interfaces/Geometry.h"

namespace {

constexpr int kLast = 65535;
constexpr int kSignedOffset = 32768;
constexpr std::uint32_t kSingles = 3; // at the ends, values of so few pixels are left out

}

HistogramCounts CountValues(IImgBuffer& picture)
{
    HistogramCounts counts(kLast + 1);
    for (int y = 0; y < picture.GetHeight(); ++y)
        for (const std::uint16_t value : picture.GetWords(y))
            ++counts[value];
    return counts;
}

HistogramRange FindValueRange(const HistogramCounts& counts, bool isSigned)
{
    int low = 0;
    int high = kLast;
    // If no value occurs more than three times, low ends above high and the full default range is
    // returned below.
    while (low < kLast && counts[low] <= kSingles)
        ++low;
    while (high > 0 && counts[high] <= kSingles)
        --high;

    // The background is a peak in the lowest twentieth. The search passes it: up one flank and down the
    // other.
    const int first = isSigned ? low : 0;
    // Limits the search for the background: with first 0 and high 1000, it stops at 50 at the
    // latest.
    const auto isLow = [&] { return low - first < (high - first) / 20; };
    while (isLow() && counts[low + 1] >= counts[low])
        ++low;
    while (isLow() && counts[low + 1] <= counts[low])
        ++low;
    if (low >= high)
        return {};

    // Measured from low on, so the background that was passed doesn't raise the threshold. A
    // highest count of 50000 gives 5, and values with up to 5 pixels are cut at both ends.
    const auto most = *std::max_element(counts.begin() + low, counts.end());
    const double threshold = most * 0.0001;
    while (low < high && counts[low] <= threshold)
        ++low;
    while (high > low && counts[high] <= threshold)
        --high;
    return {std::min(low, kLast - 1), std::max(high, low + 1)};
}

HistogramRange FindWindow(const GreyWindow& window, const Rescale& rescale, bool isSigned)
{
    const auto place = [&](double units) {
        // Clamped first, so that the rounded number and the offset fit into an int.
        const double stored = std::clamp(rescale.ToStored(units), -1e9, 1e9);
        return RoundHalfUp(stored) + (isSigned ? kSignedOffset : 0);
    };
    // A rescale with a negative slope swaps the ends, and minmax puts them in order again.
    const auto [low, high] =
        std::minmax({place(window.centre - window.width / 2), place(window.centre + window.width / 2)});
    return {low, high};
}
