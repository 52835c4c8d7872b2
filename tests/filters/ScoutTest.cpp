/*
 * Cuts one axial slice with others by CutSlice and compares the resulting line, in pixels of the
 * axial slice. Coordinates count from the outer edge of the first pixel, while a slice is placed
 * by the centre of that pixel.
 */
#include "filters/scout/SliceLines.h"

#include <gtest/gtest.h>

namespace {

// 200 mm wide and 100 mm high, around the origin, with pixels twice as high as wide.
Slice Axial(double z)
{
    return {{{-99.5, -49, z}, {1, 0, 0}, {0, 1, 0}, {1, 2}}, {200, 50}};
}

}

TEST(ScoutLines, EndWhereTheOtherSliceEnds)
{
    const double diagonal = std::sqrt(0.5);
    struct Case
    {
        const char* name;
        Slice other;
        std::optional<QLineF> line; // in either direction
    };
    // The sagittal slice spans y from -30 to 30 mm at x = 10: the column is 10 + 100 = 110, the
    // rows go from (-30 + 50) / 2 = 10 to (30 + 50) / 2 = 40. The coronal one shows that the line
    // isn't clipped to the slice it is drawn on.
    const Case cases[] = {
        {"a sagittal slice, narrower than this one",
            {{{10, -29.75, 40}, {0, 1, 0}, {0, 0, -1}, {0.5, 1}}, {120, 80}}, QLineF(110, 10, 110, 40)},
        {"a coronal one, wider", {{{-149, 20, 40}, {1, 0, 0}, {0, 0, -1}, {2, 2}}, {150, 40}},
            QLineF(-50, 35, 250, 35)},
        {"one that ends above", {{{10, -29.75, 40}, {0, 1, 0}, {0, 0, -1}, {0.5, 1}}, {120, 40}},
            std::nullopt},
        {"a parallel one", Axial(10), std::nullopt},
        {"the same plane, rounded otherwise",
            {{{-99.5, -49, 0}, {1, 0, 0.00001}, {0, 1, -0.00001}, {1, 2}}, {200, 50}}, std::nullopt},
        {"an oblique one, through its corners",
            {{{-10 + diagonal, 0, 0}, {diagonal, 0, diagonal}, {diagonal, 0, -diagonal}, {1, 1}}, {20, 20}},
            QLineF(90, 25, 90 + 40 * diagonal, 25)},
        {"without spacing", {{{10, -29.75, 40}, {0, 1, 0}, {0, 0, -1}}, {120, 80}}, std::nullopt},
    };
    for (const Case& c : cases) {
        const auto line = CutSlice(Axial(0), c.other);
        ASSERT_EQ(line.has_value(), c.line.has_value()) << c.name;
        if (!line)
            continue;
        const auto distance = [&](QPointF start, QPointF end) {
            return QLineF(line->p1(), start).length() + QLineF(line->p2(), end).length();
        };
        // The ends may come in either order, so the nearer pairing counts.
        const double error =
            std::min(distance(c.line->p1(), c.line->p2()), distance(c.line->p2(), c.line->p1()));
        EXPECT_NEAR(error, 0, 1e-9) << c.name;
    }
}
