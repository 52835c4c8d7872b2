/*
 * Drives the mouse through a running workstation and checks what drags, clicks and the wheel do to
 * images, lists and thumbnails. The fixture starts the program, loads two series of six slices and
 * connects them to the first two areas. Mouse events go to the native window, so Qt itself finds
 * the widget under the pointer and tracks the pressed button; wheel events go straight to a
 * widget. Results are read from the filter settings of the views, such as level or centre. A
 * button that is pressed has to be released before the next case.
 */
#include "data/container/PatientTree.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "frame/actions/PluginManager.h"
#include "frame/config/viewer/MouseConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "support/TestImageItem.h"
#include "support/WaitFor.h"
#include "viewer/index/PicIndex.h"
#include "viewer/index/PicIndexForm.h"
#include "workstation/MainForm.h"
#include "workstation/StartUp.h"

#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QMessageBox>
#include <QPointer>
#include <QSpinBox>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QWheelEvent>

#include <gtest/gtest.h>

namespace {

// Two series of one patient in a viewer window, worked on as a user does: input comes by way of the window.
class Drag : public testing::Test
{
protected:
    Drag()
    {
        // A runtime folder of the test's own, set before the steps start so that whatever they
        // begin sees it.
        qputenv("XDG_RUNTIME_DIR", m_runtime.path().toUtf8());
        m_steps.Start();
        MouseConfig().Left = mousetool::Pan;
        MouseConfig().Right = mousetool::Zoom;
        MouseConfig().Middle = mousetool::WindowLevel;
        // The slices are there before the series are connected, so both areas begin with six
        // views.
        for (int series = 0; series < 2; ++series)
            for (int slice = 0; slice < 6; ++slice)
                AddSlice(series, slice);
        for (int series = 0; series < 2; ++series)
            SeriesOf(series)->Connect(&Area(series));
        // Rendering takes its time; a test that began earlier would drag over images that aren't
        // ready.
        EXPECT_TRUE(WaitFor([&] { return ViewOf(0, 0)->IsUpToDate() && ViewOf(1, 0)->IsUpToDate(); }));
    }

    static TDicomIdfrs Identifiers(int series, int slice)
    {
        // Identifiers(1, 3) gives the series "1" and the image "1.3". Patient and study are the
        // same for both series.
        const QString seriesUID = QString::number(series);
        return TDicomIdfrs::CreateForInstance(
            "P", "P", "S", seriesUID, seriesUID + '.' + QString::number(slice));
    }
    static void AddSlice(int series, int slice, int size = 64, const char* modality = "CT")
    {
        const TDicomIdfrs identifiers = Identifiers(series, slice);
        const auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = size,
            .columns = size,
            .bitsAllocated = 16,
            .bitsStored = 12,
            .highBit = 11,
            .photometricInterpretation = "MONOCHROME2"});
        image->modality = QLatin1String(modality);
        image->instanceNumber = slice;
        image->identity = {
            "P", "P", "S", identifiers.GetSeriesInstanceUID(), identifiers.GetSOPInstanceUID()};
        // Runs when the pixels are needed, long after AddSlice() has returned, so slice and size
        // are captured by value.
        image->onLoadFrame = [slice, size](int, PixelBlockPtr& pixels) {
            pixels = std::make_shared<TPixelBlock>(2 * size * size);
            // Two bytes make a pixel. The odd one, the high byte on a little-endian machine, is
            // the slice; the even one rises by 1 every 32 bytes. With 64 x 64 pixels the last
            // index is 8191, and 8191 / 32 = 255 just fits into a byte. Slice 7 so reaches 7 * 256
            // + 255 = 2047, within the 12 bits stored.
            for (std::size_t i = 0; i < pixels->Bytes().size(); ++i)
                pixels->Bytes()[i] = static_cast<std::uint8_t>(i % 2 ? slice : i / 32);
            return TAcquisitionStatus::acqLoaded;
        };
        SeriesOf(series)->Add(std::make_shared<TInstance>(KeysOf(identifiers), image));
    }
    static std::shared_ptr<TSeries> SeriesOf(int series)
    {
        // Adds the series on the first call and finds it later. The slice 0 serves for the
        // identifiers alone.
        return RequireService<IDataContainer2>("IDataContainer2")->GetOrAddSeries(Identifiers(series, 0));
    }
    static ISeriesArea& Area(int index)
    {
        return *GetViewerWindows()->GetWindow(0)->GetSeriesGrid().GetSeriesArea(index);
    }
    static std::shared_ptr<IViewItem> ViewOf(int series, int slice)
    {
        return Area(series).GetViews().at(slice);
    }

    static std::shared_ptr<TLTransformationFS> PlacementOf(IViewItem& view)
    {
        // The pointer shares the setting with the view, so a test can still read it after the tile
        // has gone.
        return std::dynamic_pointer_cast<TLTransformationFS>(
            view.FindFilterSetting(filterid::Transformation));
    }
    static double Level(int series, int slice)
    {
        return std::dynamic_pointer_cast<TWindowLevelFS>(
            ViewOf(series, slice)->FindFilterSetting(filterid::WindowLevel))
            ->GetValues()
            .level;
    }

    // In the middle of the first area, and so far from it.
    static QPoint At(int x, int y = 0)
    {
        const QWidget& tile = *Area(0).GetWidget();
        // Events go to the whole window, so the position is counted from its corner and not from
        // that of the tile.
        return tile.mapTo(tile.window(), tile.rect().center() + QPoint(x, y));
    }
    static QWindow* Window() { return GetViewerWindows()->GetWindow(0)->GetWidget()->windowHandle(); }
    static void Press(Qt::MouseButton button, QPoint at) { QTest::mousePress(Window(), button, {}, at); }
    static void Move(QPoint to) { QTest::mouseMove(Window(), to); }
    static void TurnWheel(QWidget& tile, int notches = -1)
    {
        // One notch is 120 units. The left button is told as held, as it is when the wheel turns
        // in the middle of a drag.
        QWheelEvent event({5, 5}, tile.mapToGlobal(QPointF(5, 5)), {}, {0, notches * 120}, Qt::LeftButton, {},
            Qt::NoScrollPhase, false);
        QApplication::sendEvent(&tile, &event);
    }
    static void Release(Qt::MouseButton button, QPoint at) { QTest::mouseRelease(Window(), button, {}, at); }

private:
    // The steps refer to the form and run within the folder's lifetime, so the members stand in
    // this order and are destroyed the other way round.
    const QTemporaryDir m_runtime;
    TMainForm m_mainForm;
    StepList m_steps = WorkstationSteps(m_mainForm);
};

}

TEST_F(Drag, ReachesItsWholeSeries)
{
    // The level of the other series, which has to be the same at the end.
    const double other = Level(1, 0);
    const double before = Level(0, 0);
    Press(Qt::MiddleButton, At(0));
    Move(At(0, 20));
    EXPECT_GT(Level(0, 0), before);
    AddSlice(0, 6); // comes while the user drags
    Move(At(0, 50));
    Release(Qt::MiddleButton, At(0, 50));
    AddSlice(0, 7);
    // Includes slice 6, which came during the drag, and slice 7, which came after it: both take
    // over the level of their series.
    for (int slice = 1; slice < 8; ++slice)
        EXPECT_EQ(Level(0, slice), Level(0, 0)) << slice;
    EXPECT_EQ(Level(1, 0), other);
}

TEST_F(Drag, EndsCleanlyWhateverHappens)
{
    // What happens between two moves of a drag. Whatever it is, the drag has to be over
    // afterwards.
    struct Case
    {
        const char* name;
        std::function<void()> meanwhile;
    };
    const Case cases[] = {
        {"released outside the window",
            [] {
                Release(Qt::LeftButton, {-50, -50});
            }},
        {"interrupted by a message",
            [] {
                QMessageBox message(GetViewerWindows()->GetWindow(0)->GetWidget());
                // Fires inside the loop of exec(). The button is released over the message, so the
                // viewer window isn't told of it.
                QTimer::singleShot(0, &message, [&] {
                    QTest::mouseRelease(message.windowHandle(), Qt::LeftButton);
                    message.accept();
                });
                message.exec();
            }},
        {"wheel turned", [] { TurnWheel(*Area(0).GetViewPort(1)->GetWidget()); }},
        {"another button",
            [] {
                // A second button pressed during the drag ends it, and the releases that follow
                // mustn't begin another.
                Press(Qt::RightButton, At(20));
                Release(Qt::LeftButton, At(20));
                Release(Qt::RightButton, At(20));
            }},
        {"tile removed", [] { Area(0).SetLayout(1, 1); }},
        {"patient removed",
            [] { RequireService<IDataContainer2>("IDataContainer2")->GetPatientsList().ClearAll(); }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        // Two tiles side by side again, since a case may have removed one. At(50) lies right of
        // the middle and so in the second.
        Area(0).SetLayout(2, 1);
        QApplication::processEvents();
        const QPoint inSecondTile = At(50);
        Press(Qt::LeftButton, inSecondTile);
        Move(inSecondTile + QPoint(20, 0));
        // Becomes null when the tile is deleted, whereas the setting is kept alive by its own
        // pointer.
        const auto tile = QPointer(Area(0).GetViewPort(1)->GetWidget());
        const auto setting = PlacementOf(*Area(0).GetViewPort(1)->GetViewItem());
        // Preview is on as long as the drag lasts, which makes it the sign for whether it has
        // ended.
        EXPECT_TRUE(setting->GetValues().preview);
        EXPECT_EQ(tile->cursor().shape(), Qt::ClosedHandCursor);

        c.meanwhile();
        Move(inSecondTile + QPoint(30, 0));
        // Read after one move too many; the next move, by another 30 pixels, mustn't change it
        // either.
        const QPointF centre = setting->GetValues().centre;
        EXPECT_FALSE(setting->GetValues().preview);
        EXPECT_TRUE(!tile || tile->cursor().shape() == Qt::ArrowCursor);
        Move(inSecondTile + QPoint(60, 0));
        EXPECT_EQ(setting->GetValues().centre, centre);
        // Lets go of the button for the next round, even where the case has released it already.
        Release(Qt::LeftButton, inSecondTile);
    }
}

// It would take the focus to an image, and the next letters would be commands.
TEST_F(Drag, TheWheelScrollsNothingWhileALabelIsTyped)
{
    IViewPort& tile = *Area(0).GetViewPort(0);
    const auto shown = tile.GetViewItem();
    GetMeasurementsFilter()->Take(FindGraphicKind("TKVULabel"));
    Press(Qt::LeftButton, At(0));
    // A click with the label tool opens a text field in the tile, which takes the focus.
    Release(Qt::LeftButton, At(0));
    auto* const editor = qobject_cast<QLineEdit*>(QApplication::focusWidget());
    ASSERT_TRUE(editor);
    // Neither the tile with the text field nor one of the other series may react.
    for (const int area : {0, 1})
        TurnWheel(*Area(area).GetViewPort(0)->GetWidget());
    EXPECT_EQ(QApplication::focusWidget(), editor);
    EXPECT_EQ(tile.GetViewItem(), shown);
    QTest::keyClick(editor, Qt::Key_Return);
    // With the label finished the same turn does scroll, which shows that the check above wasn't
    // passed by a wheel without effect.
    TurnWheel(*Area(0).GetViewPort(0)->GetWidget());
    EXPECT_NE(tile.GetViewItem(), shown);

    const auto command = [](const char* name) {
        // From the name to the GUID of the command, and from there to the action of this window.
        return GetViewerWindows()->GetWindow(0)->FindAction(GetPluginManager()->FindCommand(name)->guid);
    };
    command("actTextLabel")->trigger();
    Press(Qt::LeftButton, At(0));
    Release(Qt::LeftButton, At(0));
    ASSERT_TRUE(qobject_cast<QLineEdit*>(QApplication::focusWidget()));
    // A command that comes while a label is typed takes the focus from the text field and gives it
    // to the tile.
    command("actRotRight")->trigger();
    EXPECT_EQ(QApplication::focusWidget(), tile.GetWidget()) << "which gets the next keys";
}

// Who scrolls past them would have another patient, study, station or number, and not notice.
TEST_F(Drag, TheWheelChangesNoListAndNoNumberOnItsWay)
{
    QWidget page;
    QComboBox list(&page);
    list.addItems({"1", "2"});
    QSpinBox number(&page);
    number.setValue(5);
    page.show();
    // Focus can only be given within an active window.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&page));
    list.setFocus(); // it was chosen from
    TurnWheel(list);
    TurnWheel(number);
    // The list keeps its entry even though it has the focus. The number is stricter only without
    // the focus: with it, one notch down makes 4 of 5.
    EXPECT_EQ(list.currentIndex(), 0);
    EXPECT_EQ(number.value(), 5);
    number.setFocus();
    TurnWheel(number);
    EXPECT_EQ(number.value(), 4);
}

TEST_F(Drag, GoesOnWhileImagesAreRendered)
{
    constexpr int kLarge = 1100; // rendered in the background
    for (int image = 0; image < 6; ++image)
        AddSlice(2, image, kLarge, "CR");
    // The large images take the place of the first series.
    SeriesOf(2)->Connect(&Area(0));
    // Limited by time and not by rounds, so a slow machine does fewer of them.
    const QDeadlineTimer end(1500);
    for (int i = 0; !end.hasExpired(); ++i) {
        // Pans, changes the window and zooms in turn, by the buttons the fixture has set up.
        const Qt::MouseButton button =
            std::array{Qt::LeftButton, Qt::MiddleButton, Qt::RightButton}[static_cast<std::size_t>(i % 3)];
        Press(button, At(10));
        // Goes from (20, 10) to (60, 50) in five moves, and the release comes at the last of these
        // points.
        for (int way = 10; way < 60; way += 10) {
            Move(At(10 + way, way));
            QApplication::processEvents();
        }
        Release(button, At(60, 50));
        // Two rounds forward, then two rounds back, so the wheel stays near the beginning of the
        // series.
        TurnWheel(*Area(0).GetViewPort(0)->GetWidget(), i % 4 < 2 ? -1 : 1);
        // Every fifth round changes the tiles: i = 4 gives 1 x 1, 9 gives 2 x 1, 14 gives 1 x 2,
        // 19 gives 2 x 2, and then it begins again.
        if (i % 5 == 4)
            Area(0).SetLayout(1 + i % 2, 1 + i / 2 % 2);
    }
    // Whatever was interrupted, the first tile has to end with a finished image.
    EXPECT_TRUE(WaitFor([] {
        const auto view = Area(0).GetViewPort(0)->GetViewItem();
        return view && view->IsUpToDate();
    }));
}

TEST_F(Drag, OfAHandThatSlipsOnAThumbnailOrANumberIsAClick)
{
    TPicIndex& index = *FindPicIndex(*GetViewerWindows()->GetWindow(0));
    QWidget* const page = index.viewport();
    std::vector<int> clicked;
    QObject::connect(
        &index, &TPicIndex::PlaceClicked, [&](const auto&, int area) { clicked.push_back(area); });
    // With the same point twice this is a plain click.
    const auto drag = [&](QPoint from, QPoint to) {
        QTest::mousePress(page, Qt::LeftButton, {}, from);
        QTest::mouseMove(page, to);
        QTest::mouseRelease(page, Qt::LeftButton, {}, to);
    };
    QPoint number(12, 0); // the first one stands at the left, below the thumbnail
    // Feels its way down by 4 pixels until a number answers. The step after the hit is still
    // taken, so the point ends up 4 pixels below the first one that worked.
    for (; clicked.empty() && number.y() < page->height(); number.ry() += 4)
        drag(number, number);
    drag(number, number + QPoint(6, 2));
    drag(number, number + QPoint(22, 0)); // on the next number
    // One from the search and one from the slip of 6 pixels. The drag onto the next number adds
    // nothing.
    EXPECT_EQ(clicked, std::vector({0, 0}));

    // Shows the images of the series singly instead of as one stack, so there are pictures to
    // click on.
    index.SetLook(*SeriesOf(0), {.isStack = false});
    std::vector<int> shown;
    QObject::connect(
        &index, &TPicIndex::ImageClicked, [&](const auto& image) { shown.push_back(image->GetKey()); });
    int top = 0;
    for (; shown.empty() && top < page->height(); top += 4)
        drag({12, top}, {12, top});
    const auto clickAlong = [&](int slip) {
        shown.clear();
        for (int x = 12; x < 80; x += 4) // over the first pictures
            drag({x, top}, {x + slip, top});
        return shown;
    };
    // A slip of 8 pixels may end on the next picture, but the one where the button went down
    // counts.
    EXPECT_EQ(clickAlong(8), clickAlong(0));
    // The row of clicks crossed more than one picture; with a single one the comparison above
    // would say little.
    EXPECT_NE(shown.front(), shown.back());
}
