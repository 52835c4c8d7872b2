/*
 * Checks the figures that regions and angles report on a small image whose pixels follow a
 * formula. The fixture loads the image and builds drawing contexts for it. Results of SumValues
 * are compared with a plain recount of stored values, while graphics are drawn and their figures,
 * in the modality's units, read back from the text. Input without an answer, such as parallel
 * lines, must give question marks.
 */
#include "filters/measurements/Graphic.h"
#include "filters/measurements/RegionValues.h"
#include "interfaces/TransformInfo.h"
#include "support/ScopedService.h"
#include "support/TestBuffers.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"

#include <gtest/gtest.h>

namespace {

constexpr int kColumns = 60;
constexpr int kRows = 40;
constexpr int kPadding = -2000;

int ValueAt(int x, int y)
{
    // Outside the padding column the values run from 700 to 1300. Column 0 and the rows with y % 7
    // == 3 hold exactly 1000; pixel (1, 4) holds 37 * 1 + 1000 = 1037.
    return x == 12 ? kPadding : x * 37 % 101 * (y % 7 - 3) + 1000;
}

// A slice in Hounsfield units with pixels of 0.5 mm.
class Region : public testing::Test
{
protected:
    Region()
    {
        m_header->SetInt(tag::PixelRepresentation, 1);
        m_header->SetInt(tag::PixelPaddingValue, kPadding);
        m_image->dataset = m_header.get();
        m_image->onLoadFrame = [](int, PixelBlockPtr& pixels) {
            pixels = std::make_shared<TPixelBlock>(2 * kColumns * kRows);
            auto* value = reinterpret_cast<std::int16_t*>(pixels->Bytes().data());
            for (int y = 0; y < kRows; ++y)
                for (int x = 0; x < kColumns; ++x)
                    *value++ = static_cast<std::int16_t>(ValueAt(x, y));
            return TAcquisitionStatus::acqLoaded;
        };
        // Has to follow the setting of the dataset and the loader above.
        m_image->LoadBuffer(0);
    }

    GraphicContext Context(double zoom) const
    {
        return {.image = m_image,
            .pixelSize = {0.5, 0.5},
            .transform = std::make_shared<TTransformInfo>(TTransformInfo::Placement{
                .imageSize = {kColumns, kRows}, .viewSize = {300, 200}, .scale = zoom}),
            .style = DrawingStyle()};
    }
    static QStringList Measure(const GraphicContext& context, const char* kind, std::vector<QPointF> points)
    {
        const Graphic graphic{.kind = FindGraphicKind(QLatin1String(kind)), .points = std::move(points)};
        QStringList numbers;
        // The unit is removed first, or it would be taken as the last word: a line ending in "1
        // mm²" yields "1". The lines give area, mean, minimum, maximum and deviation.
        for (const QString& line : graphic.kind->draw(context, graphic).text.split(u'\n'))
            numbers << QString(line).remove(QStringLiteral(" mm\u00B2")).section(u' ', -1);
        return numbers;
    }

    // Members are destroyed in reverse order, so the image goes before the header it points to,
    // and the allocator service goes last.
    const ScopedService<IBufferAllocator> m_buffers{std::make_shared<TestBufferAllocator>()};
    const std::unique_ptr<TDataset> m_header =
        MakeHeader({{tag::RescaleSlope, "1"}, {tag::RescaleIntercept, "-1024"}});
    const std::shared_ptr<TestImageItem> m_image =
        std::make_shared<TestImageItem>(PixelDescription{.rows = kRows,
            .columns = kColumns,
            .bitsAllocated = 16,
            .bitsStored = 16,
            .highBit = 15,
            .isSigned = true,
            .photometricInterpretation = "MONOCHROME2"});
};

// Pixel by pixel, in two passes.
void ExpectValues(const ValueSums& sums, const std::function<bool(QPointF)>& contains)
{
    std::vector<double> values;
    // A pixel belongs to the region if its middle does. The intercept of -1024 is left out, as the
    // sums are in stored values.
    for (int y = 0; y < kRows; ++y)
        for (int x = 0; x < kColumns; ++x)
            if (contains(QPointF(x + 0.5, y + 0.5)) && ValueAt(x, y) != kPadding)
                values.push_back(ValueAt(x, y));
    // Keeps the divisions by the size and by the size less one valid, and proves that the region
    // covers pixels at all.
    ASSERT_GT(values.size(), 10);
    const double mean = std::accumulate(values.begin(), values.end(), 0.0) / double(values.size());
    double away = 0;
    for (const double value : values)
        away += (value - mean) * (value - mean);
    EXPECT_EQ(sums.count, std::ssize(values));
    EXPECT_EQ(sums.range.minimum, *std::ranges::min_element(values));
    EXPECT_EQ(sums.range.maximum, *std::ranges::max_element(values));
    EXPECT_NEAR(sums.Mean(), mean, 1e-9);
    EXPECT_NEAR(sums.Deviation(), std::sqrt(away / double(values.size() - 1)), 1e-9);
}

}

TEST_F(Region, ValuesAreThoseOfThePixelsInIt)
{
    // Each polygon crosses the padding column 12. The notch makes a row such as y = 20.5 enter the
    // third one twice, and the last one counts 2400 - 40 = 2360 pixels.
    const QPolygonF polygons[] = {
        {{3.2, 2.1}, {40.7, 8.3}, {30.1, 35.9}, {8.8, 20.2}},
        {{-30, -30}, {25.3, 4.1}, {4.4, 25.2}},                      // over the corner
        {{5, 5}, {55, 5}, {55, 35}, {30.5, 12.2}, {5, 35}},          // with a notch
        {{-1000, -1000}, {1000, -1000}, {1000, 1000}, {-1000, 1000}} // all
    };
    for (const QPolygonF& polygon : polygons)
        ExpectValues(*SumValues(*m_image, 0, PolygonRegion(polygon)),
            [&](QPointF middle) { return polygon.containsPoint(middle, Qt::OddEvenFill); });

    const QPointF centre(3.3, 4.7);
    ExpectValues(*SumValues(*m_image, 0, EllipseRegion(centre, {15.2, 9.1})), [&](QPointF middle) {
        return std::hypot((middle.x() - centre.x()) / 15.2, (middle.y() - centre.y()) / 9.1) < 1;
    });
    // Reaches no further right than x = -40. The result still exists, with a count of 0.
    EXPECT_EQ(SumValues(*m_image, 0, EllipseRegion({-50, 0}, {10, 10}))->count, 0);
}

TEST_F(Region, TellsTheUnitsOfTheModality)
{
    // Less 1024, the pixels are -24, -24, -24 and 13: mean -59 / 4 = -14.75, deviation
    // sqrt(1026.75 / 3) = 18.5. Four pixels of 0.25 mm² make 1 mm², whatever the zoom.
    for (const double zoom : {1.0, 4.3}) {
        // The pixels (0, 3) and (1, 3), which both hold 1000, and (0, 4) and (1, 4)
        EXPECT_EQ(Measure(Context(zoom), "TKVUArea", {{0, 3}, {2, 3}, {2, 5}, {0, 5}}),
            (QStringList{"1", "-14.75", "-24", "13", "18.5"}));
        EXPECT_EQ(Measure(Context(zoom), "TKVUDensityCircle", {{20.5, 3.5}, {21, 3.5}}),
            (QStringList{"0.196", "?", "?", "?", "?"}))
            << "one pixel tells nothing";
    }
    GraphicContext unknown = Context(1);
    unknown.pixelSize = {};
    EXPECT_EQ(Measure(unknown, "TKVUArea", {{0, 3}, {2, 3}, {2, 5}, {0, 5}})[0], "?");
    // The two halves, 100 square pixels each, run in opposite directions, so a signed area would
    // cancel to 0.
    EXPECT_EQ(Measure(Context(1), "TKVUArea", {{0, 0}, {20, 20}, {20, 0}, {0, 20}}), QStringList(5, "?"))
        << "its sides cross each other";
}

TEST_F(Region, AnglesAreFoundBetweenLinesAndCircles)
{
    // The sine is negated because y grows downwards: 90 degrees points up on the screen.
    const auto at = [](double degrees, double length, QPointF from = {30, 20}) {
        const double angle = degrees * std::numbers::pi / 180;
        return from + length * QPointF(std::cos(angle), -std::sin(angle));
    };
    const auto angle = [&](std::vector<QPointF> points) {
        return Measure(Context(3), "TKVUAngle4", std::move(points))[0];
    };
    // Lines that cross report the smaller angle, so 120 becomes 60. Lines that stop short of each
    // other report the angle at the point where they would meet, which may exceed 90. Parallel
    // ones have none.
    EXPECT_EQ(angle({at(0, 10), at(180, 10), at(30, 10), at(210, 10)}), "30\u00B0");
    EXPECT_EQ(angle({at(0, 10), at(180, 10), at(120, 10), at(300, 10)}), "60\u00B0") << "the smaller one";
    EXPECT_EQ(angle({at(0, 5), at(0, 10), at(120, 10), at(120, 5)}), "120\u00B0") << "where they would meet";
    EXPECT_EQ(angle({{0, 0}, {10, 0}, {0, 5}, {10, 5}}), "???");

    const auto onCircle = [&](QPointF centre) {
        return std::vector{at(10, 6, centre), at(100, 6, centre), at(200, 6, centre)};
    };
    const QPointF left(15, 20);
    const QPointF right(45, 20);
    std::vector<QPointF> palmar = onCircle(left);
    for (const QPointF point : onCircle(right))
        palmar.push_back(point);
    std::vector<QPointF> norberg = palmar;
    palmar.insert(palmar.end(), {at(60, 5), at(240, 5)});
    EXPECT_EQ(Measure(Context(3), "TKVUPalmarAngle", palmar)[0], "60\u00B0");
    // Puts the three points on one straight line, through which no circle passes.
    palmar[1] = (palmar[0] + palmar[2]) / 2;
    EXPECT_EQ(Measure(Context(3), "TKVUPalmarAngle", palmar)[0], "???") << "there is no circle";

    // Each hip needs its extra point ahead of its three circle points. The right one goes in
    // first, while index 3 is still where the right circle starts. Seen from either centre, 120
    // degrees lie between that point and the other centre.
    norberg.insert(norberg.begin() + 3, at(60, 9, right));
    norberg.insert(norberg.begin(), at(120, 9, left));
    const Graphic hips{.kind = FindGraphicKind("TKVUNorbergAngle"), .points = norberg};
    for (const auto& note : hips.kind->draw(Context(3), hips).notes)
        EXPECT_EQ(note.text, "120\u00B0");
}
