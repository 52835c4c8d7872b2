/*
 * Checks the table MakeGreyTable builds from a GreyMapping, which gives a grey level from 0 to 255
 * for each 16-bit pixel value. A case pairs a mapping with the levels expected at chosen values,
 * and ExpectLevels builds the table and looks them up. Covered are straight and soft windows, bent
 * curves and lookup tables of the image. Signed pixels are found at their value plus 32768.
 */
#include "foundation/frames/GreyTable.h"

#include <gtest/gtest.h>

namespace {

struct Case
{
    const char* name;
    GreyMapping mapping;
    std::vector<std::pair<int, int>> levels; // of some values
};

void ExpectLevels(const Case& c)
{
    const auto table = MakeGreyTable(c.mapping);
    // Only a mapping with a dynamic may be one level off; the others have to match exactly.
    for (const auto& [value, level] : c.levels)
        EXPECT_NEAR(table[value], level, c.mapping.dynamic != 0 ? 1 : 0) << c.name << ", value " << value;
}

}

TEST(GreyTable, MapsTheWindow)
{
    // Width 100 around 150 runs from 100 to 200, so 110 gives 0.1 * 255 = 25.5, cut to 25, and
    // inverted 255 - 25 = 230. Signed 33632 stands for 864, and 864 - 1024 = -160 is the lower end
    // of 40 - 200. Soft ends follow an S-curve: at 1500 and 2500, where a straight window would
    // end, the levels are 30 and 224.
    const Case cases[] = {
        {"unsigned", {.window = 100, .level = 150},
            {{0, 0}, {100, 0}, {110, 25}, {150, 127}, {199, 252}, {200, 255}, {65535, 255}}},
        {"inverted", {.window = 100, .level = 150, .inverted = true}, {{100, 255}, {110, 230}, {200, 0}}},
        {"rescaled CT", {.window = 400, .level = 40, .rescale = {1, -1024}},
            {{864, 0}, {1064, 127}, {1264, 255}}},
        {"signed", {.window = 400, .level = 40, .rescale = {1, -1024}, .isSigned = true},
            {{33632, 0}, {33832, 127}, {34032, 255}}},
        {"width of one", {.window = 1, .level = 0}, {{0, 0}, {1, 255}}},
        {"negative slope", {.window = 100, .level = -150, .rescale = {-1, 0}},
            {{99, 255}, {110, 230}, {200, 0}}},
        {"window reaches below the range", {.window = 400, .level = 100}, {{0, 63}, {100, 127}, {300, 255}}},
        {"window below the range", {.window = 100, .level = -500}, {{0, 255}, {65535, 255}}},
        {"window above the range", {.window = 100, .level = 70000}, {{0, 0}, {65534, 0}}},
        {"soft ends", {.window = 1000, .level = 2000, .hasSoftEnds = true},
            {{0, 0}, {1500, 30}, {2000, 127}, {2500, 224}, {3000, 250}, {65535, 255}}},
        {"soft ends of inverted, rescaled values",
            {.window = 1000,
                .level = -2000,
                .rescale = {-1, 0},
                .isSigned = true,
                .inverted = true,
                .hasSoftEnds = true},
            {{32768 + 1500, 30}, {32768 + 2500, 224}}},
        {"tiny slope", {.window = 1e6, .level = 0, .rescale = {1e-5, 0}}, {{0, 127}, {65535, 127}}},
    };
    for (const Case& c : cases)
        ExpectLevels(c);
}

TEST(GreyTable, BendsTheWindowByItsCurve)
{
    GreyMapping straight{.window = 3000, .level = 2000};
    const auto ramp = MakeGreyTable(straight);
    // A pivot on the diagonal leaves the line straight, so both ways have to agree.
    straight.curve.SetPivot(0, {0.2011, 0.2011}); // takes the way of curves
    const auto curve = MakeGreyTable(straight);
    for (int value = 0; value < 65536; ++value)
        ASSERT_NEAR(curve[value], ramp[value], 1) << value;

    // Dynamic 1 squares the brightness; -1 takes the root.
    const Case cases[] = {
        {"darker", {.window = 1000, .level = 500, .dynamic = 1},
            {{0, 0}, {250, 15}, {500, 63}, {750, 143}, {1000, 255}}},
        {"brighter", {.window = 1000, .level = 500, .dynamic = -1},
            {{0, 0}, {250, 127}, {500, 180}, {1000, 255}}},
        {"inverted", {.window = 1000, .level = 500, .inverted = true, .dynamic = 1},
            {{0, 255}, {500, 63}, {750, 15}, {1000, 0}}},
    };
    // An inverted window is turned round before it is bent: 750 gives 1 - 0.75 = 0.25, squared
    // 0.0625, hence 15 and not 255 - 143.
    for (const Case& c : cases)
        ExpectLevels(c);
}

TEST(GreyTable, FollowsTheTableOfTheImage)
{
    // The monitor shows its lowest levels alike: the last of them is the first that stands for black.
    const VoiLut lut{{0, 4095, 0, 4095, 0}, 10};
    // Values outside a table take its nearest end. Signed -2 is rescaled to 2 * -2 + 1 = -3, below
    // the first value -2, and takes the first entry; signed 0 becomes 1 and takes the last.
    const VoiLut belowZero{{0, 4095, 0}, -2};
    // The mappings hold pointers to the tables above, which therefore have to outlive the cases.
    const Case cases[] = {
        {"unsigned values ignore the rescaling", {.rescale = {2, 7}, .voiLut = &lut},
            {{0, 3}, {10, 3}, {11, 255}, {12, 3}, {13, 255}, {14, 3}, {65535, 3}}},
        {"signed values are rescaled", {.rescale = {2, 1}, .isSigned = true, .voiLut = &belowZero},
            {{32768 - 2, 3}, {32768 - 1, 255}, {32768, 3}}},
        {"inverted", {.inverted = true, .voiLut = &lut}, {{10, 252}, {11, 0}}},
    };
    for (const Case& c : cases)
        ExpectLevels(c);
}
