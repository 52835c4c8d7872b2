/*
 * Draws single annotation filters over a plain grey picture and looks at chosen pixels of the
 * result. The fixture gives each test an image with a position in the patient and a view that maps
 * it to 400 x 400 screen pixels. A test starts a setting of its filter on that view, changes the
 * values and calls Draw, which paints on a fresh buffer each time. Expected places follow from the
 * scale: a column is 4 screen pixels wide and a row 8 high.
 */
#include "filters/annotation/CADFindings.h"
#include "filters/annotation/GridFilter.h"
#include "filters/annotation/ReferenceMark.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/scout/ScoutFilter.h"

#include "FakeView.h"
#include "foundation/identity/DicomIdfrs.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"

#include <gtest/gtest.h>

namespace {

const QString kReference = QStringLiteral("1.2.3");

// An axial slice of 100 x 100 mm at height 0 with pixels twice as high as wide, four screen pixels a
// millimetre. It is grey all over.
class Marks : public testing::Test
{
protected:
    Marks()
    {
        PixelDescription description;
        description.rows = 50;
        description.columns = 100;
        image = std::make_shared<TestImageItem>(description);
        image->dataset = m_header.get();
        image->frameOfReferenceUID = kReference;
        view->item = image;
        view->transform = std::make_shared<TTransformInfo>(TTransformInfo::Placement{
            .imageSize = {100, 50}, .viewSize = {400, 400}, .scale = 4, .pixelAspect = {1, 2}});
    }

    // Source and target are the same buffer, since these filters draw over what is there. The copy
    // owns its pixels and outlasts the buffer.
    QImage Draw(TFilter& filter, IFilterSetting& setting)
    {
        TestBuffer buffer(400, 400, 4);
        buffer.GetImage().fill(kGrey);
        EXPECT_TRUE(filter.ApplyFilter(view.get(), &buffer, buffer, &setting));
        return buffer.GetImage().copy();
    }

    const QColor kGrey{100, 100, 100};
    const std::shared_ptr<FakeView> view = std::make_shared<FakeView>();
    std::shared_ptr<TestImageItem> image;

private:
    // The position is that of the first pixel's centre, half a pixel of 1 x 2 mm from the corner.
    // So the corner lies at 0, 0 and a point at 30, 60 mm appears at 120, 240 on the screen.
    const std::unique_ptr<TDataset> m_header = MakeHeader({{tag::PixelSpacing, "2\\1"},
        {tag::ImagePositionPatient, "0.5\\1\\0"}, {tag::ImageOrientationPatient, "1\\0\\0\\0\\1\\0"}});
};

}

TEST_F(Marks, ThePointOfTheCursorIsLargeInItsSlices)
{
    const auto filter = std::make_shared<TReferenceMarkFilter>();
    filter->SetID(0);
    const auto setting = filter->StartSetting(*view);
    ASSERT_TRUE(setting);
    const int patient = GetPatientKey(*image);

    struct Case
    {
        const char* name;
        std::optional<ReferencePoint> point;
        QColor middle;
        QColor eightPixelsAway;
    };
    // The limit lies between 19.9 and 20.1 mm from the slice. Up to there the mark is large and
    // yellow, so it also covers the pixel eight to the right; beyond it is small and black, and
    // that pixel stays grey.
    const Case cases[] = {
        {"in the slice", ReferencePoint{{30, 60, 0}, kReference, patient}, Qt::yellow, Qt::yellow},
        {"near it", ReferencePoint{{30, 60, -19.9}, kReference, patient}, Qt::yellow, Qt::yellow},
        {"elsewhere", ReferencePoint{{30, 60, 20.1}, kReference, patient}, Qt::black, kGrey},
        {"in another frame of reference", ReferencePoint{{30, 60, 0}, "1.2.4", patient}, kGrey, kGrey},
        {"in another patient", ReferencePoint{{30, 60, 0}, kReference, patient + 1}, kGrey, kGrey},
        {"nowhere", std::nullopt, kGrey, kGrey},
    };
    for (const Case& c : cases) {
        filter->SetPoint(c.point);
        const QImage picture = Draw(*filter, *setting);
        EXPECT_EQ(picture.pixelColor(120, 240), c.middle) << c.name;
        EXPECT_EQ(picture.pixelColor(128, 240), c.eightPixelsAway) << c.name;
    }

    image->frameOfReferenceUID.clear();
    // The two empty names are equal, and a plain comparison would take them for the same frame of
    // reference.
    filter->SetPoint(ReferencePoint{{30, 60, 0}, {}, patient});
    EXPECT_EQ(Draw(*filter, *setting).pixelColor(120, 240), kGrey) << "two images that name none share none";
    EXPECT_FALSE(filter->StartSetting(*view));
    filter->Finalize();
}

TEST_F(Marks, NumbersOfScoutLinesAreWholeAtTheEdges)
{
    const auto filter = std::make_shared<TScoutFilter>();
    filter->SetID(0);
    const auto setting = std::make_shared<TScoutFS>(filter);
    // Counts the red pixels; the line itself is blue and isn't counted. A label cut off at an edge
    // would have fewer of them.
    const auto letters = [&](QPointF start) { // pixels of the label
        EditValues(*setting, nullptr, [&](ScoutValues& values) {
            values.lines = {{QLineF(start, {50, 25}), Qt::blue, "14"}};
        });
        const QImage picture = Draw(*filter, *setting);
        int count = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                count += picture.pixelColor(x, y) == Qt::red;
        return count;
    };
    const int whole = letters({30, 10});
    // Without this check a label that is never drawn would pass all the comparisons below.
    EXPECT_GT(whole, 0);
    // Half a pixel outside the first centre and inside the last is where the image ends; the last
    // start lies far outside the picture.
    for (const QPointF start :
        {QPointF(-0.5, 25), QPointF(99.5, 25), QPointF(50, -0.5), QPointF(99.5, 49.5), QPointF(-200, 25)})
        EXPECT_EQ(letters(start), whole) << start.x() << ' ' << start.y();
}

TEST_F(Marks, TheGridMeasuresBothDirections)
{
    const auto filter = std::make_shared<TGridFilter>();
    filter->SetID(0);
    const auto setting = std::dynamic_pointer_cast<TGridFS>(filter->StartSetting(*view));
    ASSERT_TRUE(setting);
    EXPECT_FALSE(setting->GetActive());

    // Returns where the lines cross row 90 and checks that column 90 is crossed at the same
    // places, so that the squares are square on the screen despite the oblong pixels. None of the
    // expected lines runs along 90 itself.
    const auto lines = [&](const QColor& colour) {
        const QImage picture = Draw(*filter, *setting);
        std::vector<int> places;
        for (int i = 0; i < 400; ++i) {
            const bool isLine = picture.pixelColor(i, 90) == colour;
            EXPECT_EQ(picture.pixelColor(90, i) == colour, isLine) << i;
            if (isLine)
                places.push_back(i);
        }
        return places;
    };
    // The lines are 50 mm apart, which is 200 screen pixels at 4 pixels a millimetre, counted from
    // the middle at 200.
    EXPECT_EQ(lines(Qt::red), std::vector({0, 200}));

    const auto measurements = std::make_shared<TMeasurementsFilter>();
    measurements->SetID(1);
    // The setting isn't kept here because calibrate finds it in the view.
    measurements->StartSetting(*view);
    const auto calibrate = [&](double pixel) {
        EditValues(*FindMeasurements(*view), nullptr,
            [pixel](MeasurementValues& values) { values.calibration = pixel; });
    };
    calibrate(0.5);
    // Half a millimetre for a column of 4 screen pixels makes 8 pixels a millimetre. The next
    // lines would lie 400 pixels from the middle, outside the picture.
    EXPECT_EQ(lines(Qt::red), std::vector({200})) << "as the user measures";
    calibrate(0);
    EditValues(*setting, nullptr, [](GridValues& values) {
        values.spacing = 2;
        values.colour = Qt::black;
        values.offset = {25, 25};
    });
    // A spacing of 2 is 20 mm or 80 pixels. The offset of 25 mm moves the line from 200 to 300,
    // and the others follow in steps of 80. Black lines invert the grey below them: 255 - 100 =
    // 155.
    EXPECT_EQ(lines(QColor(155, 155, 155)), std::vector({60, 140, 220, 300, 380})) << "inverted";
}

TEST_F(Marks, FindingsAreRedderTheMoreLikelyTheyAre)
{
    const auto filter = std::make_shared<TCADFindingsFilter>();
    filter->SetID(0);
    image->modality = "MG";
    const auto setting = filter->StartSetting(*view);
    ASSERT_TRUE(setting);

    const auto colours = [&] {
        const QImage picture = Draw(*filter, *setting);
        std::set<QRgb> found;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                found.insert(picture.pixel(x, y));
        return found;
    };
    EXPECT_TRUE(colours().contains(QColor(Qt::red).rgb())) << "there is no result";

    const std::vector<QPointF> square{{20, 10}, {40, 10}, {40, 20}, {20, 20}};
    // The image links to this same object, so findings added to it later appear in the next
    // drawing.
    auto result = std::make_shared<CADReportedImage>();
    image->SetOwnerLink(CADReportedImagePtr(result));
    EXPECT_TRUE(colours().contains(qRgb(0, 128, 0))) << "nothing was found";
    result->findings = {{.probability = 100, .outlineGraphic = CADGraphic::Polyline, .outline = square},
        {.probability = 0, .isCalcification = true, .outline = {{70, 30}}}};
    const QImage picture = Draw(*filter, *setting);
    // The square reaches from 80, 80 to 160, 160 on the screen. The first pixel lies on its upper
    // side and the second in its middle; the calcification at 70, 30 appears at 280, 240.
    EXPECT_EQ(picture.pixelColor(120, 80), QColor(Qt::red)) << "the outline";
    EXPECT_EQ(picture.pixelColor(120, 120), kGrey) << "isn't filled";
    EXPECT_EQ(picture.pixelColor(280, 240), QColor(Qt::blue)) << "a calcification";

    image->modality = "CR";
    EXPECT_FALSE(filter->StartSetting(*view));
}
