/*
 * Fits, pans, zooms, turns and stores an image in a view without a real screen layout around it.
 * Mouse events go through the filter adapter to the tool that the configuration names for the
 * button; the tool changes the values of the view's setting. Rendering turns these values into a
 * TTransformInfo, from which the checks take scale and positions. So a change has to be rendered
 * before its place on the screen can be asked for.
 */
#include "filters/transform/TransformationFilter.h"
#include "filters/interaction/FilterAdapter.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/transform/TransformTool.h"

#include "FakeView.h"
#include "foundation/ini/Serializer.h"
#include "frame/actions/PluginManager.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"
#include "support/TestImageItem.h"

#include <QScreen>

#include <gtest/gtest.h>

namespace {

// Lets a test choose the pixel spacing; left alone, the spacing is invalid and stands for an image
// of unknown size.
class Image : public TestImageItem
{
public:
    using TestImageItem::TestImageItem;
    QSizeF spacing;
    FrameFacts GetFrameFacts(int) const override { return {.pixelSpacing = spacing}; }
};

// An image of 40 x 20 pixels in a view of 100 x 100.
class Transformation : public testing::Test
{
protected:
    Transformation()
    {
        m_filter->SetID(0);
        m_viewPort.resize(100, 100);
        m_viewPort.item = m_view;
        m_view->item = m_image;
        m_view->viewPort = &m_viewPort;
        m_filter->CreateFilterSetting()->Reset(*m_view);
        GetPluginManager()->AddMouseTools({
            {mousetool::Pan, text::None, std::make_shared<TTransformTool>(TTransformTool::Pan)},
            {mousetool::Zoom, text::None, std::make_shared<TTransformTool>(TTransformTool::Zoom)},
        });
    }

    // Looked up anew on each call, because an edit through the view may replace the setting
    // instead of changing it. Null if the view has none of this type.
    std::shared_ptr<TLTransformationFS> Setting()
    {
        return std::dynamic_pointer_cast<TLTransformationFS>(
            m_view->FindFilterSetting(filterid::Transformation));
    }
    TransformationValues Values() { return Setting()->GetValues(); }
    // The image lies in the view as it says.
    const TTransformInfo& Render()
    {
        // The reference belongs to the view, and the next rendering may replace what it refers to.
        // Use it within the same expression.
        EXPECT_TRUE(m_filter->ApplyFilter(m_view.get(), &m_source, m_target, Setting().get()));
        return *m_view->GetTransformInfo();
    }

    void Press(QPoint point, Qt::MouseButton button)
    {
        // As in Qt, the buttons of a press already include the one that goes down, and those of a
        // release no longer include the one that goes up.
        m_buttons |= button;
        m_input.MouseDown(m_viewPort, {point, button, m_buttons, {}});
    }
    void MoveTo(QPoint point) { m_input.MouseMove(m_viewPort, {point, Qt::NoButton, m_buttons, {}}); }
    void Release(QPoint point, Qt::MouseButton button)
    {
        m_buttons &= ~Qt::MouseButtons(button);
        m_input.MouseUp(m_viewPort, {point, button, m_buttons, {}});
    }

    // Declared before m_registered, which is initialised from it.
    const std::shared_ptr<TLTransformationFilter> m_filter = std::make_shared<TLTransformationFilter>();
    const ScopedService<IFilter> m_registered{m_filter};
    const ScopedService<TPluginManager> m_manager{std::make_shared<TPluginManager>()};
    TFilterAdapter
        m_input; // with the buttons of a new installation: pans with the left, zooms with the right
    const std::shared_ptr<Image> m_image = std::make_shared<Image>(PixelDescription{.rows = 20,
        .columns = 40,
        .bitsAllocated = 16,
        .bitsStored = 16,
        .highBit = 15,
        .photometricInterpretation = QStringLiteral("MONOCHROME2")});
    const std::shared_ptr<FakeView> m_view = std::make_shared<FakeView>();
    TestViewPort m_viewPort;
    Qt::MouseButtons m_buttons;
    TestBuffer m_source{40, 20, 2};
    TestBuffer m_target{100, 100, 2};
};

}

TEST_F(Transformation, FitsTheWholeImageInItsTrueShape)
{
    // The width decides: 100 / 40 = 2.5 screen pixels for an image pixel. The view is then 40
    // image pixels high, 10 above and 10 below the 20 rows.
    EXPECT_EQ(Render().GetImageRect(), QRectF(0, -10, 40, 40));
    // The image covers the rows 25 to 75 of the view, of which 29 to 73 are filled, so row 5 below
    // is margin.
    EXPECT_EQ(Render().GetPlacement().shown, QRect(4, 29, 95, 45)); // without the outermost pixels
    EXPECT_EQ(m_target.GetWords(5)[50], 0) << "margins are black";

    // 40 x 0.1 mm by 20 x 0.2 mm is a square, which fills the square view, turned or not.
    m_image->spacing = {0.1, 0.2};
    EXPECT_EQ(Render().GetImageRect(), QRectF(0, 0, 40, 20));
    m_filter->RotateRight(*m_view);
    EXPECT_EQ(Render().GetImageRect(), QRectF(0, 0, 40, 20)) << "a turned image fits too";
    m_image->spacing = {0.2, 0.1};
    // Still turned, the image is now 2 mm wide and 8 mm high, so its 40 columns share the height:
    // 100 / 40 = 2.5. The scale belongs to the short side of a pixel; the long one has twice as
    // much.
    EXPECT_EQ(Render().GetScale() * 2, 2.5);
}

TEST_F(Transformation, ShowsPixelForPixelWhenAsked)
{
    const auto isPixelForPixel = [&] { return std::abs(Render().GetScale() - 1) < 1e-9; };
    // Without a rendering there is no fitted scale to relate the factor to, so it stays as it is.
    m_filter->ZoomToFit(*m_view);
    EXPECT_DOUBLE_EQ(Values().zoomFactor, 1) << "never rendered";
    Render();
    m_filter->ZoomToFit(*m_view);
    EXPECT_TRUE(isPixelForPixel());
    // The centres coincide, so that the view's pixel (50, 50) is the image's pixel (20, 10).
    EXPECT_EQ(m_target.GetWords(50)[50], m_source.GetWords(10)[20]);
    m_filter->ResetTransform(*m_view);
    EXPECT_FALSE(isPixelForPixel());

    Setting()->Reset(*m_view); // a new view
    m_view->SetStateLoaded(true);
    EXPECT_FALSE(isPixelForPixel());
    m_image->modality = QStringLiteral("CR");
    EXPECT_TRUE(isPixelForPixel()) << "a small radiograph isn't enlarged";
    // Choosing the scale while rendering mustn't mark the view as changed, or it would be rendered
    // once more.
    EXPECT_TRUE(m_view->IsUpToDate());
    m_filter->ResetTransform(*m_view);
    EXPECT_FALSE(isPixelForPixel()) << "the user decides from then on";
    m_view->SetStateLoaded(true);
    EXPECT_FALSE(isPixelForPixel()) << "also for images that come later";
    // Unlike another loading, highlighting the view brings pixel for pixel back.
    m_view->SetHighlighted(true);
    EXPECT_TRUE(isPixelForPixel());
}

TEST_F(Transformation, KeepsTheZoomOfARadiographWhoseViewGrows)
{
    m_image->modality = QStringLiteral("CR");
    for (const double zoom : {1.0, 3.0}) {
        m_view->SetStateLoaded(true);
        EditValues(*Setting(), nullptr, [&](TransformationValues& v) { v.zoomFactor = zoom; });
        TestBuffer small{30, 30, 2};
        EXPECT_TRUE(m_filter->ApplyFilter(m_view.get(), &m_source, small, Setting().get()));
        // A view 30 pixels wide is too small for the 40 columns, so the radiograph is shrunk to
        // 0.75 at zoom 1.
        EXPECT_DOUBLE_EQ(m_view->GetTransformInfo()->GetScale(), zoom * 30 / 40);
        // At zoom 1 the scale stops at 1 instead of 2.5. A zoom of 3 is a choice of its own and
        // goes with the view: 2.25 before, 7.5 now.
        EXPECT_DOUBLE_EQ(Render().GetScale(), zoom == 1 ? 1 : zoom * 100 / 40) << "zoom " << zoom;
    }
}

TEST_F(Transformation, ShowsThePatientInTrueSizeWhenSizesAreKnown)
{
    Render();
    m_filter->ZoomToRealSize(*m_view);
    EXPECT_NEAR(Render().GetScale(), 1, 1e-9) << "without pixel spacing";

    const QScreen& screen = *m_viewPort.screen();
    // Millimetres for a pixel of the screen.
    const double screenPixel = screen.physicalSize().width() / screen.geometry().width();
    ASSERT_GT(screenPixel, 0);
    m_image->spacing = {0.4, 0.2};
    Render();
    m_filter->ZoomToRealSize(*m_view);
    // A direction leaves out the offset of the image, so this is the size of ten columns and ten
    // rows: 4 mm and 2 mm.
    const QPointF tenPixels = Render().ImageToScreenDirection({10, 10});
    EXPECT_NEAR(tenPixels.x() * screenPixel, 4, 1e-6);
    EXPECT_NEAR(tenPixels.y() * screenPixel, 2, 1e-6);

    m_image->spacing = {0.15, 0.15};
    const auto measurements = std::make_shared<TMeasurementsFilter>();
    measurements->SetID(1);
    const auto calibrated = std::make_shared<TMeasurementsFS>(measurements);
    // The calibration replaces the spacing of the header: ten pixels are 1 mm, not 1.5.
    EditValues(*calibrated, nullptr, [](MeasurementValues& values) { values.calibration = 0.1; });
    m_view->Settings().PutSetting(calibrated);
    Render();
    m_filter->ZoomToRealSize(*m_view);
    EXPECT_NEAR(Render().ImageToScreenDirection({10, 0}).x() * screenPixel, 1, 1e-6) << "as the ruler says";
}

TEST_F(Transformation, APanMovesTheImageWithThePointerInEveryOrientation)
{
    for (int state = 0; state < 8; ++state) {
        // The centre isn't reset, so that later orientations start from an image already panned.
        EditValues(*Setting(), nullptr, [&](TransformationValues& v) {
            v.orientation = Orientation(state);
            v.zoomFactor = 1.7;
        });
        const QPointF grabbed = Render().ScreenToImage({30, 40});
        Press({30, 40}, Qt::LeftButton);
        MoveTo({45, 40});
        EXPECT_TRUE(Values().preview);
        // The release lies 7 pixels above the last move. Its own position has to count, or the
        // grabbed point would stay at y = 40.
        Release({45, 33}, Qt::LeftButton);
        EXPECT_FALSE(Values().preview);
        const QPointF now = Render().ImageToScreen(grabbed);
        EXPECT_NEAR(now.x(), 45, 1e-9) << "orientation " << state;
        EXPECT_NEAR(now.y(), 33, 1e-9) << "orientation " << state;
    }
}

TEST_F(Transformation, AZoomKeepsThePointWhereTheButtonWentDown)
{
    for (int state = 0; state < 8; ++state) {
        EditValues(
            *Setting(), nullptr, [&](TransformationValues& v) { v = {.orientation = Orientation(state)}; });
        const QPointF pressed = Render().ScreenToImage({30, 40});
        Press({30, 40}, Qt::RightButton);
        MoveTo({30, 20});
        MoveTo({35, 10});
        Release({35, 10}, Qt::RightButton);
        // Half a percent for a pixel upwards, multiplied from move to move: 20 pixels give 1.1 and
        // 10 more give 1.05, together 1.155 and not 1.15. The 5 pixels sideways don't count.
        EXPECT_NEAR(Values().zoomFactor, 1.1 * 1.05, 1e-9);
        const QPointF now = Render().ImageToScreen(pressed);
        EXPECT_NEAR(now.x(), 30, 1e-9) << "orientation " << state;
        EXPECT_NEAR(now.y(), 40, 1e-9) << "orientation " << state;
    }
    // At that rate 80 pixels down are a factor of 0.6, and ten times that would leave less than a
    // hundredth. The scale stops at a lower limit instead.
    for (int i = 0; i < 10; ++i) {
        Press({50, 10}, Qt::RightButton);
        MoveTo({50, 90});
        Release({50, 90}, Qt::RightButton);
    }
    EXPECT_NEAR(Render().GetScale(), 0.88, 1e-9);
}

TEST_F(Transformation, AZoomGoesOnBeyondTheEdgeOfTheMonitor)
{
    Render();
    // The last row of the screen in coordinates of the view port.
    const int bottom = m_viewPort.screen()->geometry().bottom() - m_viewPort.mapToGlobal(QPoint()).y();
    Press({50, bottom - 40}, Qt::RightButton);
    MoveTo({50, bottom});
    // At the edge the pointer is put back to the top, and the drag goes on from there. That jump
    // mustn't count as movement: 40 pixels down give 0.8 and the next 20 give 0.9.
    const QPoint pointer = m_viewPort.mapFromGlobal(QCursor::pos());
    EXPECT_LT(pointer.y(), 10);
    MoveTo(pointer + QPoint(0, 20));
    Release(pointer + QPoint(0, 20), Qt::RightButton);
    EXPECT_NEAR(Values().zoomFactor, 0.8 * 0.9, 1e-9);
}

TEST_F(Transformation, AClickMovesNothing)
{
    Render();
    const auto before = Setting();
    Press({30, 40}, Qt::LeftButton);
    // Three pixels are too few for a drag.
    MoveTo({33, 40});
    Release({33, 40}, Qt::LeftButton);
    MoveTo({80, 80});
    // Compares the pointers: even a new setting with equal values would be a change.
    EXPECT_EQ(Setting(), before);
}

TEST_F(Transformation, TheFirstButtonKeepsTheMouseUntilItGoesUp)
{
    Render();
    Press({30, 40}, Qt::LeftButton);
    MoveTo({60, 40});
    Press({60, 40}, Qt::RightButton);
    // Would be a zoom of 1.1 if the right button had taken over.
    MoveTo({60, 20});
    Release({60, 20}, Qt::RightButton);
    EXPECT_EQ(Values().zoomFactor, 1);
    EXPECT_TRUE(Values().preview);
    Release({60, 20}, Qt::LeftButton);
    EXPECT_FALSE(Values().preview);
    const QPointF centre = Values().centre;
    MoveTo({90, 90});
    EXPECT_EQ(Values().centre, centre);
}

TEST_F(Transformation, AButtonDoesWhatTheSettingsSayFromThatMomentOn)
{
    Render();
    MouseConfig().Left = mousetool::Zoom;
    // No move comes between, so the place of the release alone makes the zoom.
    Press({30, 40}, Qt::LeftButton);
    Release({30, 20}, Qt::LeftButton);
    EXPECT_NE(Values().zoomFactor, 1);
    const double zoom = Values().zoomFactor;
    // The configuration outlives this test, and the others expect the left button to pan.
    MouseConfig().Left = mousetool::Pan;
    Press({30, 40}, Qt::LeftButton);
    Release({30, 20}, Qt::LeftButton);
    EXPECT_EQ(Values().zoomFactor, zoom);
}

// A message that opens during a drag takes the release.
TEST_F(Transformation, ADragEndsWithTheButtonAlsoWhenItsReleaseIsLost)
{
    Render();
    Press({30, 40}, Qt::LeftButton);
    MoveTo({60, 40});
    const QPointF centre = Values().centre;
    // No release is sent; the next move merely reports that no button is down. That move must end
    // the pan without panning.
    m_buttons = {};
    MoveTo({90, 90});
    EXPECT_EQ(Values().centre, centre);
    EXPECT_FALSE(Values().preview);
}

TEST_F(Transformation, IsStoredAndDamagedFilesChangeNothing)
{
    const QTemporaryDir folder;
    TDataSerializer file(folder.filePath("view.ini"), QStringLiteral("Transform"));
    // These numbers are exact in binary, so they can be compared without a tolerance.
    EditValues(*Setting(), nullptr, [](TransformationValues& v) {
        v.orientation = Orientation(5);
        v.zoomFactor = 2.5;
        v.centre = {-3.25, 8};
    });
    Setting()->WriteData(file.GetWriter());
    const auto expectStored = [&](TLTransformationFS& setting, const char* when) {
        const TransformationValues values = setting.GetValues();
        EXPECT_EQ(values.orientation, Orientation(5)) << when;
        EXPECT_EQ(values.zoomFactor, 2.5) << when;
        EXPECT_EQ(values.centre, QPointF(-3.25, 8)) << when;
    };
    const auto read = std::dynamic_pointer_cast<TLTransformationFS>(m_filter->CreateFilterSetting());
    read->ReadData(file.GetReader());
    expectStored(*read, "read back");

    const std::pair<const char*, const char*> damages[] = {{"MirrorRotateState", "9"}, {"ZoomFactor", "0"},
        {"ZoomFactor", "-1"}, {"ZoomFactor", "nan"}, {"ZoomFactor", "1e-310"}, {"CenterX", "inf"},
        {"CenterX", "1e15"}};
    for (const auto& [key, value] : damages) {
        // Written whole again, so that a single key is damaged at a time.
        Setting()->WriteData(file.GetWriter());
        {
            WritePass pass(file.GetWriter());
            file.GetWriter().WriteString(key, value);
            pass.Commit();
        }
        // The setting still holds the stored values. A refused entry has to leave them alone
        // instead of putting a default in their place.
        read->ReadData(file.GetReader());
        expectStored(*read, value);
    }
}
