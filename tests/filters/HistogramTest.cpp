/*
 * Checks how a histogram places the grey window on its axis of 65536 stored values, and which part
 * of that axis it takes for the image when it leaves out stray pixels and background.
 */
#include "filters/histogram/Histogram.h"

#include "support/TestBuffers.h"

#include <gtest/gtest.h>

TEST(Histogram, MarksTheWindowWhereItsValuesLie)
{
    // The window is given as width and centre. In the first case it runs from -160 to 240, and
    // (-160 + 1024) / 2 = 432 and (240 + 1024) / 2 = 632. Signed pixels are shifted by 32768, and
    // a negative slope swaps the ends.
    const struct
    {
        const char* name;
        GreyWindow window;
        Rescale rescale;
        bool isSigned;
        HistogramRange expected;
    } cases[] = {
        {"rescaled values", {400, 40}, {2, -1024}, false, {432, 632}},
        {"signed pixels stand in their order", {400, 0}, {}, true, {32568, 32968}},
        {"a falling scale", {100, 0}, {-1, 1000}, false, {950, 1050}},
        {"fractions", {0.5, 0.5}, {0.001, 0}, false, {250, 750}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(FindWindow(c.window, c.rescale, c.isSigned), c.expected) << c.name;
}

TEST(Histogram, FindsTheValuesOfTheImage)
{
    const auto counts = [](std::initializer_list<std::pair<int, int>> values) {
        HistogramCounts result(65536);
        for (const auto& [value, count] : values)
            result[value] = count;
        return result;
    };
    // The 3 and 2 pixels at the ends are too few to count.
    EXPECT_EQ(FindValueRange(counts({{5, 3}, {1000, 50}, {2000, 40}, {3000, 50}, {4000, 2}}), false),
        (HistogramRange{1000, 3000}))
        << "single pixels";
    const HistogramRange image = FindValueRange(counts({{0, 100'000}, {1000, 50}, {3000, 50}}), false);
    EXPECT_GT(image.low, 0) << "the background stands apart";
    EXPECT_EQ(image.high, 3000);
    // One value would make a range without width, so the full axis is used, as for an empty
    // histogram.
    EXPECT_EQ(FindValueRange(counts({{700, 100}}), false), (HistogramRange{0, 65535})) << "one value";
    EXPECT_EQ(FindValueRange(counts({}), false), (HistogramRange{0, 65535}));
}
