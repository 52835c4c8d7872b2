/*
 * Renders an evenly bright RGB image with a rectangular shutter in eight orientations and checks
 * that the part which stays bright is the shutter's rectangle, turned in the same way. The shutter
 * is stored as a measurement graphic in image coordinates, and FilterInto draws the view into a
 * bitmap of four times the image's size. Each orientation is rendered with and without drawings,
 * because the shutter has to hide the rest in both cases.
 */
#include "filters/measurements/Shutter.h"

#include "data/buffers/BufferAllocator.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/transform/TransformationSetting.h"
#include "support/StandardFilters.h"
#include "support/TestImageItem.h"
#include "support/TestViews.h"
#include "viewer/views/DicomViewItem.h"

#include <gtest/gtest.h>

namespace {

// Of a picture with nothing black below the shutter.
QRect BrightPart(const QImage& picture)
{
    // Starts as a null rectangle, which |= ignores, so the result is the smallest rectangle around
    // the pixels that aren't black, or a null one if there are none.
    QRect bright;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (qGray(picture.pixel(x, y)) > 0)
                bright |= QRect(x, y, 1, 1);
    return bright;
}

}

TEST(Shutter, HidesTheSamePartInEveryPicture)
{
    TPluginServices& services = TPluginServices::Instance();
    services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
    RegisterStandardFilters(services);
    services.Register<IFilter>(std::make_shared<TShutterFilter>());
    const auto measurements = std::make_shared<TMeasurementsFilter>();
    services.Register<IFilter>(measurements);
    services.InitializeAll();

    const PixelDescription pixels{.rows = 100,
        .columns = 200,
        .samplesPerPixel = 3,
        .bitsAllocated = 8,
        .bitsStored = 8,
        .highBit = 7,
        .photometricInterpretation = "RGB"};
    const auto image = std::make_shared<TestImageItem>(pixels);
    image->onLoadFrame = [&](int, PixelBlockPtr& block) {
        block = std::make_shared<TPixelBlock>(pixels.FrameSize());
        // Far from black, so that a pixel can be dark only where the shutter covers it.
        std::ranges::fill(block->Bytes(), std::uint8_t{200});
        return TAcquisitionStatus::acqLoaded;
    };
    image->LoadBuffer(0);
    const auto view = TDicomViewItem::Create(image, 0);
    const QRectF shown(30, 20, 100, 40);
    EditValues(*FindMeasurements(*view), nullptr, [&](MeasurementValues& values) {
        values.graphics = {{.kind = ShutterKind(), .points = {shown.topLeft(), shown.bottomRight()}}};
    });
    EXPECT_TRUE(HasShutter(*view));

    constexpr int kScale = 4;
    const auto place =
        std::dynamic_pointer_cast<TLTransformationFS>(view->FindFilterSetting(filterid::Transformation));
    for (int number = 0; number < 8; ++number) {
        const Orientation orientation(number);
        EditValues(*place, nullptr, [&](TransformationValues& values) { values.orientation = orientation; });
        const QSize size = orientation.Map(QSizeF(200, 100) * kScale).toSize();
        // Turning or mirroring can swap which corner is left or top, hence normalized(). Unturned,
        // the corners (30, 20) and (130, 60) give (120, 80) and (520, 240), which is 400 by 160
        // pixels.
        const QRectF expected = QRectF(orientation.MapPoint(shown.topLeft(), {200, 100}) * kScale,
            orientation.MapPoint(shown.bottomRight(), {200, 100}) * kScale)
                                    .normalized();
        for (const bool withDrawings : {true, false}) {
            measurements->SetEnabled(withDrawings);
            const auto target =
                FindService<IBufferAllocator>()->AllocBitmapBuffer(size.width(), size.height());
            ASSERT_EQ(view->FilterInto(*target, withDrawings, {}, 300), RenderResult::Done);
            EXPECT_EQ(BrightPart(target->GetImage()), expected.toRect()) << number << withDrawings;
        }
    }
    RemoveShutters(*view);
    EXPECT_FALSE(HasShutter(*view));
    view->InitDestroy();
    services.Shutdown();
}
