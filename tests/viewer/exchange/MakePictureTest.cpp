/*
 * Makes pictures of views for export and checks their size, their drawings and the part of the
 * image they show. Show builds a view on an image of one even grey, Place changes its
 * transformation, and InFullSize fills in the size that GetPictureSize proposes. Whatever is drawn
 * then stands out from the grey, and DrawnPart finds its bounds. The last test asks for pictures
 * that can't be made and expects exceptions.
 */
#include "viewer/exchange/MakePicture.h"

#include "data/buffers/BufferAllocator.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/Shutter.h"
#include "filters/measurements/SideMarker.h"
#include "filters/scout/ScoutFilter.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "platform/Exception.h"
#include "support/ScopedService.h"
#include "support/StandardFilters.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"
#include "viewer/views/DicomViewFactory.h"

#include <QTemporaryFile>

#include <gtest/gtest.h>

namespace {

constexpr QRgb kGrey = qRgb(200, 200, 200);

class ViewPictures : public testing::Test
{
protected:
    ViewPictures()
    {
        // Services come first and InitializeAll last. The two filters are members that already
        // exist here, because members are initialised before the body runs, and the tests use them
        // directly to switch them or to make settings. The open file gives the images a path that
        // exists.
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
        RegisterStandardFilters(services);
        services.Register<IFilter>(std::make_shared<TShutterFilter>());
        services.Register<IFilter>(measurements);
        services.Register<IFilter>(scouts);
        services.InitializeAll();
        file.open();
    }
    ~ViewPictures() override { TPluginServices::Instance().Shutdown(); }

    // All of it has one grey; frames are darker from one to the next.
    std::shared_ptr<IViewItem> Show(QSize size, TDataset* header = nullptr, int frames = 1)
    {
        const PixelDescription pixels{.rows = size.height(),
            .columns = size.width(),
            .samplesPerPixel = 3,
            .bitsAllocated = 8,
            .bitsStored = 8,
            .highBit = 7,
            .photometricInterpretation = "RGB"};
        image = std::make_shared<TestImageItem>(pixels, frames);
        image->SetFileName(file.fileName());
        image->dataset = header;
        image->modality = "DX";
        // Runs after Show has returned, whenever pixels are needed, so it holds its own copy of
        // the description.
        image->onLoadFrame = [pixels](int frame, PixelBlockPtr& block) {
            block = std::make_shared<TPixelBlock>(pixels.FrameSize());
            // Frame 0 is 200 and frame 1 is 150. Beyond frame 4 the value would wrap around.
            std::ranges::fill(block->Bytes(), static_cast<std::uint8_t>(qRed(kGrey) - 50 * frame));
            return TAcquisitionStatus::acqLoaded;
        };
        // The image stays in the member too, so a test can change how it loads later. Another call
        // of Show replaces it there.
        return TDicomViewFactory().CreateViewItem(image, 0);
    }
    static void Place(const IViewItem& view, const std::function<void(TransformationValues&)>& change)
    {
        // The view has to have a transformation setting already, as the result of the search is
        // dereferenced.
        EditValues(
            *std::dynamic_pointer_cast<TLTransformationFS>(view.FindFilterSetting(filterid::Transformation)),
            nullptr, change);
    }
    static BitmapExportOptions InFullSize(const IViewItem& view, BitmapExportOptions options = {})
    {
        // The size depends on the view and the other options, so those have to be set before this
        // is called.
        const QSize size = GetPictureSize(view, options);
        options.width = size.width();
        options.height = size.height();
        return options;
    }
    // Where the picture isn't as the image is.
    static QRect DrawnPart(const QImage& picture, QRgb colour = kGrey)
    {
        // Starts empty and grows by each pixel of another colour. If there is none it stays empty,
        // with a height of 0, which the tests use as "nothing drawn".
        QRect drawn;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                if (picture.pixel(x, y) != colour)
                    drawn |= QRect(x, y, 1, 1);
        return drawn;
    }

    const std::shared_ptr<TMeasurementsFilter> measurements = std::make_shared<TMeasurementsFilter>();
    const std::shared_ptr<TScoutFilter> scouts = std::make_shared<TScoutFilter>();
    std::shared_ptr<TestImageItem> image;
    QTemporaryFile file;
};

}

TEST_F(ViewPictures, HaveThePixelsOfTheirImage)
{
    const auto wide = MakeHeader({{tag::PixelSpacing, "0.5\\1"}});
    const auto high = MakeHeader({{tag::PixelAspectRatio, "2\\1"}});
    struct Case
    {
        const char* name;
        QSize image;
        TDataset* header;
        int orientation;
        QSize picture;
    };
    // A spacing of 0.5\1 means rows 0.5 apart and columns 1 apart, so 101 columns become 202 to
    // keep the shape. An aspect ratio of 2\1 means pixels twice as high as wide, so 50 rows become
    // 100. Orientations 1 and 7 swap width and height.
    const Case cases[] = {
        {"as it is", {1022, 767}, nullptr, 0, {1022, 767}},
        {"turned by a quarter", {240, 301}, nullptr, 1, {301, 240}},
        {"wide pixels", {101, 50}, wide.get(), 0, {202, 50}},
        {"wide pixels, turned", {101, 50}, wide.get(), 7, {50, 202}},
        {"high pixels", {101, 50}, high.get(), 0, {101, 100}},
    };
    for (const Case& test : cases) {
        const auto view = Show(test.image, test.header);
        Place(*view, [&](TransformationValues& values) {
            values.orientation = Orientation(test.orientation);
            // Zoom, lean and room belong to the tile on the screen. None of them may change the
            // size of the picture or leave margins in it.
            values.zoomFactor = 0.4; // as it was opened in a large tile
            values.lean = Lean::Left;
            values.room = {1000, 1000}; // beside a larger one
        });
        const QImage picture = MakePicture(view, InFullSize(*view));
        EXPECT_EQ(picture.size(), test.picture) << test.name;
        // What was interpolated has lost its outermost pixels.
        const QRect inside = picture.rect().adjusted(2, 2, -2, -2);
        const QRect whole = test.header ? inside : picture.rect();
        EXPECT_TRUE(DrawnPart(picture.copy(whole)).isEmpty()) << test.name << ": margins";
    }
}

// Whatever is switched off on the screen.
TEST_F(ViewPictures, HaveTheDrawingsThatTheOptionsName)
{
    const auto view = Show({3000, 2400}, nullptr, 2);
    // The second frame has another grey than the first, so a picture of the wrong frame would
    // count as drawn all over.
    view->SetFrameIndex(1);
    constexpr QRgb kSecond = qRgb(150, 150, 150);
    const QRect uncovered(100, 100, 2800, 2200);
    const Graphic marker{
        .kind = SideMarkerKind(), .points = {{400, 400}}, .details = SideMarkerDetails(SideMarker::Right)};
    EditValues(*FindMeasurements(*view), nullptr, [&](MeasurementValues& values) {
        // The shutter leaves columns 100 to 2900 and rows 100 to 2300. The marker and the distance
        // lie within, so it can't hide them.
        values.graphics = {{.kind = ShutterKind(), .points = {{100, 100}, {2900, 2300}}}, marker,
            {.kind = FindGraphicKind("TKVUDistance"), .points = {{1000, 1500}, {2000, 1500}}}};
    });
    const auto lines = std::make_shared<TScoutFS>(scouts);
    // A red line across the whole image at row 1000, which no picture may show.
    lines->SetValues({{{QLineF(0, 1000, 3000, 1000), Qt::red}}});
    view->GetFilterSettings().PutSetting(lines);
    // Switched off for the screen, yet the shutter and the marker have to appear, and the distance
    // when the options ask for it. The filter has to be off still when the pictures are done.
    measurements->SetEnabled(false);

    // The height of what differs from the grey of the second frame within a part of the picture.
    const auto drawnIn = [&](const QImage& picture, const QRect& part) {
        return DrawnPart(picture.copy(part), kSecond).height();
    };
    // The three parts share no rows and stay 10 pixels inside the shutter, so each catches just
    // its own drawing and no covered edge.
    const QRect ofMarker(110, 110, 800, 800);
    const QRect ofLine(110, 950, 2700, 100);
    const QRect ofDistance(110, 1100, 2700, 1000);
    for (const bool withMeasurements : {true, false}) {
        const QImage picture =
            MakePicture(view, InFullSize(*view, {.includeMeasurements = withMeasurements}));
        EXPECT_EQ(picture.pixel(50, 1200), qRgb(0, 0, 0)) << "the shutter";
        EXPECT_GT(drawnIn(picture, ofMarker), 20);
        EXPECT_EQ(drawnIn(picture, ofLine), 0) << "lines that tell what else was on the screen";
        // Seen whole on a small screen its letters still are 10 pixels high.
        EXPECT_EQ(drawnIn(picture, ofDistance) > 2400 / 70, withMeasurements);
    }
    EXPECT_FALSE(measurements->GetEnabled());

    Place(*view, [](TransformationValues& values) {
        values.zoomFactor = 2;
        // Counts from the middle of the image, so the enlarged part moves towards the upper left,
        // where the marker is.
        values.centre = {-500, -400};
    });
    const QImage enlarged = MakePicture(view, InFullSize(*view, {.grayscale = true}));
    EXPECT_TRUE(enlarged.isGrayscale());
    EXPECT_GT(drawnIn(enlarged, {50, 50, 1000, 1000}), 20) << "the marker, enlarged with the image";
    EXPECT_EQ(enlarged.pixel(2990, 2390), kSecond) << "the covered edge is outside";
}

// Whatever the shape of the tile.
TEST_F(ViewPictures, HaveAllThatTheTileShows)
{
    struct Case
    {
        const char* name;
        QSize tile;
        double zoom;
        QPointF centre;
        QRectF shown; // of the image
    };
    // The tile divided by the zoom is what it shows, widened to the shape of the image and kept
    // inside it. The high tile shows 200 x 125, which becomes 250 x 125 for the shape of 2 to 1.
    // Its middle at 200 + 100 = 300 would reach column 425, so it starts at 150 instead of 175.
    const Case cases[] = {
        {"enlarged", {400, 200}, 2, {}, {100, 50, 200, 100}},
        {"wide tile", {1000, 200}, 2, {50, 0}, {0, 0, 400, 200}},
        {"high tile", {400, 250}, 2, {100, 0}, {150, 37.5, 250, 125}},
        {"moved, not enlarged", {400, 200}, 1, {150, 0}, {0, 0, 400, 200}},
    };
    const auto view = Show({400, 200});
    for (const Case& test : cases) {
        // Has to be set for each case, as the view is the same throughout.
        view->SetRenderSize(test.tile);
        Place(*view, [&](TransformationValues& values) {
            values.zoomFactor = test.zoom;
            values.centre = test.centre;
        });
        // A line that ends inside both upper corners
        const QPointF inside(5, 5);
        EditValues(*FindMeasurements(*view), nullptr, [&](MeasurementValues& values) {
            // The line reveals the part that is shown: its ends lie 5 image pixels inside both
            // upper corners, so a shifted or wrongly scaled picture moves them.
            values.graphics = {{.kind = FindGraphicKind("TKVULine"),
                .points = {test.shown.topLeft() + inside, test.shown.topRight() + QPointF(-5, 5)}}};
        });
        // The picture stays 400 wide. For the high tile 400 / 250 is 1.6, which puts the ends at 8
        // and 392.
        const double scale = 400 / test.shown.width();
        // The outer 3 pixels are left out because interpolation may change them. The checks below
        // add the 3 again.
        const QRect line = DrawnPart(
            MakePicture(view, InFullSize(*view, {.includeMeasurements = true})).copy(3, 3, 394, 194));
        EXPECT_NEAR(line.left() + 3, 5 * scale, 4) << test.name;
        EXPECT_NEAR(line.right() + 3, 400 - 5 * scale, 4) << test.name;
        EXPECT_NEAR(line.center().y() + 3, 5 * scale, 4) << test.name;
    }
}

TEST_F(ViewPictures, SayWhyTheyCantBeMade)
{
    const auto view = Show({100, 100});
    // The smallest zoom and the largest width that are allowed. The next values, 0.19 and 10,001,
    // are among the wrong ones below.
    EXPECT_NO_THROW(MakePicture(view, {.setZoom = true, .zoomFactor = 0.2F, .width = 10'000, .height = 1}));
    const BitmapExportOptions wrong[] = {{.width = 10'001, .height = 100}, {.width = 0, .height = 100},
        {.setZoom = true, .zoomFactor = 0.19F, .width = 100, .height = 100}};
    for (const BitmapExportOptions& options : wrong)
        EXPECT_THROW(MakePicture(view, options), Exception) << options.width;
    EXPECT_THROW(MakePicture(nullptr, {.width = 100, .height = 100}), Exception);

    // Also needed for the next step: as no pixels are kept, the following picture has to load the
    // frame again and meets the failure.
    const auto released = image->GetImageBuffer(0);
    EXPECT_FALSE(released) << "pixels that nobody looks at stay in memory";
    image->onLoadFrame = [](int, PixelBlockPtr&) { return TAcquisitionStatus::acqCodecFailure; };
    EXPECT_THROW(MakePicture(view, InFullSize(*view)), Exception) << "damaged";
    file.remove();
    EXPECT_THROW(MakePicture(view, InFullSize(*view)), Exception) << "deleted";
}
