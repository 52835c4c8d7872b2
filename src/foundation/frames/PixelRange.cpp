/*
 * Finds the lowest and highest value of a picture and, from a histogram of 1024 bins, a narrower
 * range to show it with. Values come in through Add, where padding is dropped before Count updates
 * the extremes and the bins; levels counted apart can be added together afterwards. The estimate
 * then looks for the outermost bins that hold enough pixels, falls back to the plain range when
 * they lie too close, and shifts the ends by the program's options.
 */
#include "foundation/frames/PixelRange.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <mutex>

namespace {

std::mutex optionsMutex;
DisplayRangeOptions rangeOptions;

using Histogram = std::array<std::int64_t, 1024>;

// The bin from which the picture counts: above the last gap near the dark end, which parts it from the
// background.
int FirstPictureBin(const Histogram& bins)
{
    // The first three bins are left out in any case. A gap is four bins in a row with fewer than
    // 10 pixels each, and the last one found wins: with bins 40 to 43 as the last gap, the search
    // for the dark end starts at 43.
    int first = 3;
    for (int bin = 15; bin <= 100; ++bin)
        if (std::all_of(&bins[bin], &bins[bin] + 4, [](std::int64_t count) { return count < 10; }))
            first = bin + 3;
    return first;
}

// The lowest bin of the picture with more than that many pixels, or -1.
int FindDarkEnd(const Histogram& bins, std::int64_t count)
{
    for (int bin = FirstPictureBin(bins); bin <= 1010; ++bin)
        if (bins[bin] > count)
            return bin;
    return -1;
}

int FindBrightEnd(const Histogram& bins, std::int64_t count)
{
    for (int bin = 1023; bin >= 3; --bin)
        if (bins[bin] > count)
            return bin;
    return -1;
}

PixelRange Stretch(PixelRange range, const DisplayRangeOptions& options)
{
    // Both percentages are parts of the width, and each can move the other end too. With 1000 to
    // 3000, low 10 % and divisor 4, high 5 % and divisor 2, low is 200 and high is 100: the result
    // is 1250 to 3150. Options of zero leave the range alone.
    const std::int64_t width = std::int64_t{range.maximum} - range.minimum;
    const std::int64_t low = width * options.lowPercent / 100;
    const std::int64_t high = width * options.highPercent / 100;
    const auto part = [](std::int64_t value, int divisor) { return divisor ? value / divisor : 0; };
    return {static_cast<int>(range.minimum + low + part(high, options.highDivisor)),
        static_cast<int>(range.maximum + high + part(low, options.lowDivisor))};
}

}

void SetDisplayRangeOptions(const DisplayRangeOptions& options)
{
    const std::lock_guard lock(optionsMutex);
    rangeOptions = options;
}

DisplayRangeOptions GetDisplayRangeOptions()
{
    const std::lock_guard lock(optionsMutex);
    return rangeOptions;
}

// The clamp keeps the mask within 16 bits. With 0 bits the mask is 0 and each value counts as 0.
TPixelLevels::TPixelLevels(int bitsStored, bool withHistogram, std::optional<PixelRange> padding)
    : m_bitsStored(std::clamp(bitsStored, 0, 16))
    , m_withHistogram(withHistogram)
    , m_padding(padding)
{
}

void TPixelLevels::Add(std::span<const std::uint16_t> values)
{
    if (!m_padding)
        return Count(values);
    std::vector<std::uint16_t> image;
    image.reserve(values.size());
    // Both ends of the padding belong to it. Values are compared before they are masked, so the
    // padding must be given in the same form as the values passed in.
    std::ranges::copy_if(values, std::back_inserter(image),
        [&](int value) { return value < m_padding->minimum || value > m_padding->maximum; });
    Count(image);
}

void TPixelLevels::Count(std::span<const std::uint16_t> values)
{
    m_count += static_cast<std::int64_t>(values.size());
    const auto mask = static_cast<std::uint16_t>((1u << m_bitsStored) - 1);
    std::uint16_t minimum = m_minimum;
    std::uint16_t maximum = m_maximum;
    for (const std::uint16_t value : values) {
        const std::uint16_t masked = value & mask;
        minimum = std::min(minimum, masked);
        maximum = std::max(maximum, masked);
    }
    m_minimum = minimum;
    m_maximum = maximum;

    if (!m_withHistogram)
        return;
    // A bin is as wide as the bits beyond ten make it: 4 values at 12 bits, 64 at 16 bits. The
    // histogram takes the unmasked value, so at 12 bits 5000 would give bin 1250 and is put into
    // the last, 1023.
    const int shift = Shift();
    const auto binOf = [shift](std::uint16_t value) { return std::min(value >> shift, kBins - 1); };
    const std::uint16_t* value = values.data();
    const std::uint16_t* const end = value + values.size();
    for (; end - value >= kLanes; value += kLanes) {
        const std::array<int, kLanes> bins = {
            binOf(value[0]), binOf(value[1]), binOf(value[2]), binOf(value[3])};
        for (int lane = 0; lane < kLanes; ++lane)
            ++m_bins[lane][bins[lane]];
    }
    // The up to three values left over go to the first lane; the lanes are summed later, so it
    // doesn't matter which.
    for (; value != end; ++value)
        ++m_bins[0][binOf(*value)];
}

// Both must have the same number of bits, or their bins differ in width; MakeEmpty sees to that.
// An empty part changes nothing, as its extremes are the neutral ones. There is no lock here:
// callers add parts one at a time.
void TPixelLevels::Add(const TPixelLevels& part)
{
    m_count += part.m_count;
    m_minimum = std::min(m_minimum, part.m_minimum);
    m_maximum = std::max(m_maximum, part.m_maximum);
    for (int lane = 0; lane < kLanes; ++lane)
        std::ranges::transform(m_bins[lane], part.m_bins[lane], m_bins[lane].begin(), std::plus());
}

PixelRange TPixelLevels::GetPlainRange() const
{
    return {m_count ? m_minimum : std::numeric_limits<int>::max(), m_maximum};
}

PixelRange TPixelLevels::EstimateDisplayRange(const DisplayRangeOptions& options) const
{
    const PixelRange plain = GetPlainRange();
    if (!m_withHistogram || m_count == 0)
        return plain;

    Histogram bins{};
    for (const auto& lane : m_bins)
        std::ranges::transform(bins, lane, bins.begin(), std::plus<std::int64_t>());

    // A bin must hold more pixels than this to count as an end. Without a divisor of at least 100,
    // a picture of 4,000,000 pixels gives 800, and one below 50,000 gives 10.
    const std::int64_t rare = options.pixelCountDivisor >= 100 ? m_count / options.pixelCountDivisor
                                                               : std::max<std::int64_t>(m_count / 5000, 10);
    // The maximum of 100 stands only when no bright end is found, and then the check for width
    // below returns to the plain range.
    PixelRange range = {plain.minimum, 100};
    int darkEnd = FindDarkEnd(bins, rare);
    // When the pixels are spread so thinly that no bin passes, a quarter of the threshold is
    // tried.
    if (darkEnd < 0)
        darkEnd = FindDarkEnd(bins, rare / 4);
    if (darkEnd >= 0)
        range.minimum = darkEnd << Shift();
    // The end is the first value above the bin, the start the lowest value in its bin: at 12 bits,
    // bins 50 and 900 give 200 and 3604.
    if (const int brightEnd = FindBrightEnd(bins, rare); brightEnd >= 0)
        range.maximum = (brightEnd + 1) << Shift();

    if (range.minimum < 100 && range.maximum < 250)
        range.minimum = 1;
    // Ends less than 512 apart are dropped: 500 to 900 becomes the plain range. The options are
    // applied to that as well.
    if (range.maximum < range.minimum + 512)
        range = plain;
    return Stretch(range, options);
}

PixelRange GetMinMaxPixelValue(std::span<const std::uint16_t> values, int bitsStored, bool refine)
{
    TPixelLevels levels(bitsStored, refine);
    levels.Add(values);
    return refine ? levels.EstimateDisplayRange() : levels.GetPlainRange();
}

bool ImageConsistsOfOneColorOnly(
    std::span<const std::uint8_t> data, int rows, int columns, int samplesPerPixel)
{
    if ((samplesPerPixel != 1 && samplesPerPixel != 3) || rows <= 0 || columns <= 0)
        return false;
    // Counted in std::size_t, as the product can exceed an int. Data beyond this size is ignored,
    // and a single pixel counts as one colour.
    const std::size_t size = static_cast<std::size_t>(rows) * columns * samplesPerPixel;
    if (data.size() < size)
        return false;
    // Every byte equals the one a pixel before it.
    return std::equal(data.begin() + samplesPerPixel, data.begin() + size, data.begin());
}
