/*
 * Drives a complete viewer window with made-up slices and checks which images its tiles show,
 * which tile is active and what gets painted. The fixture registers the services, opens a window
 * and picks its first series area; a test then connects a series, sends key, wheel or mouse
 * events, and compares view indices, pixels or focus. The grey value of a slice follows from its
 * number and frame, so a painted pixel tells which image it came from. The plugin services are one
 * shared instance, which the fixture fills before a test and shuts down after it. Where a change
 * reaches the tiles through posted events, the test runs processEvents() before it looks.
 */
#include "data/buffers/BufferAllocator.h"
#include "data/container/SeriesConnection.h"
#include "filters/interaction/FilterAdapter.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/ColorFontConfig.h"
#include "frame/gui/GUIManager.h"
#include "support/StandardFilters.h"
#include "support/TestImageItem.h"
#include "viewer/grid/PixelValue.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/grid/ViewPort.h"
#include "viewer/views/DicomViewFactory.h"
#include "viewer/views/FilterThread.h"
#include "viewer/window/ViewerWindow.h"
#include "viewer/window/ViewerWindows.h"

#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QMouseEvent>
#include <QScrollBar>
#include <QStatusBar>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

// Slice n has the grey value n modulo 250 all over, seen through a window of the whole range.
std::shared_ptr<TestImageItem> MakeSlice(int number, int frames = 1)
{
    auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = 32,
                                                     .columns = 32,
                                                     .samplesPerPixel = 1,
                                                     .bitsAllocated = 8,
                                                     .bitsStored = 8,
                                                     .highBit = 7,
                                                     .photometricInterpretation = "MONOCHROME2"},
        frames);
    image->modality = "CT";
    // The number is captured by value because the callback outlives this call. Frames count on
    // from it: slice 0 has grey 3 in frame 3, slice 50 has grey 50 in frame 0, and slice 250 is
    // back at 0.
    image->onLoadFrame = [number](int frame, PixelBlockPtr& pixels) {
        pixels = std::make_shared<TPixelBlock>(32 * 32);
        std::ranges::fill(pixels->Bytes(), static_cast<std::uint8_t>((number + frame) % 250));
        // These two corner pixels stretch the range of the image to 0 through 255. Without them a
        // slice would be of one value, and its grey on the screen could not be compared with its
        // number. Tests read pixels well away from this corner.
        pixels->Bytes()[0] = 255;
        pixels->Bytes()[1] = 0;
        return TAcquisitionStatus::acqLoaded;
    };
    return image;
}

// Keys start at 100, so slice 0 is removed with key 100. The keys must differ within a series,
// while the series key is the same 3 for whatever MakeSeries returns.
std::shared_ptr<TInstance> MakeInstance(int number)
{
    return std::make_shared<TInstance>(NodeKeys{.instance = 100 + number}, MakeSlice(number));
}

std::shared_ptr<TSeries> MakeSeries(int slices)
{
    auto series = std::make_shared<TSeries>(NodeKeys{.series = 3});
    for (int i = 0; i < slices; ++i)
        series->Add(MakeInstance(i));
    return series;
}

class Grid : public testing::Test
{
protected:
    // The members with initializers below exist before this body runs, so gui and windows can be
    // registered here. The window comes after InitializeAll(), since it is built upon the
    // services.
    Grid()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterStandardFilters(services);
        services.Register<TFilterThreadV2>(std::make_shared<TFilterThreadV2>());
        services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
        services.Register<IGUIManager>(gui);
        services.Register<IViewerWindows>(windows);
        services.Register(std::make_shared<TFilterAdapter>());
        services.InitializeAll();
        window = &windows->CreateViewerWindow();
        window->GetWidget()->resize(1000, 800);
        window->GetWidget()->show();
        // Both pointers are borrowed from the window and hold no longer than it does. The cast
        // gives the tests the concrete type, which has more to offer than the interface.
        grid = dynamic_cast<TSeriesGrid*>(&window->GetSeriesGrid());
        area = grid->GetAreas()[0];
    }
    ~Grid() override
    {
        // Close() takes the window out of the list, so index 0 is the next one each time and the
        // loop ends once the list is empty. A test that has closed its window already leaves
        // nothing to do here.
        while (windows->GetCount() > 0)
            windows->GetWindow(0)->Close();
        // Widgets given to deleteLater() go when this event is delivered, which an ordinary
        // processEvents() may not do. It has to happen before Shutdown(), while the services those
        // widgets may use are still there.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        TPluginServices::Instance().Shutdown();
    }

    // Gives one number for each tile of the area: the index of its view in the connected series. A
    // tile without a view gives -1, and so does a tile still holding a view that has left the
    // series. If a tile has a view, the area must be connected.
    std::vector<int> Shown() const
    {
        std::vector<int> numbers;
        for (int i = 0; i < area->GetViewPortCount(); ++i) {
            const auto view = area->GetViewPort(i)->GetViewItem();
            numbers.push_back(view ? area->GetConnection()->GetViews().IndexOf(view.get()) : -1);
        }
        return numbers;
    }
    // The index counts within the area of the active tile, so it does not tell which area that is.
    // A tile must be active, otherwise there is nothing to ask.
    int Active() const { return gui->GetActiveViewPort()->GetIndex(); }
    // Sends the key straight to the active tile, whatever has the keyboard focus, so paging can be
    // tested apart from focus. The event is handled before the call returns; if the tile ignores
    // it, Qt passes it on to the parent widgets.
    void Press(Qt::Key key)
    {
        QWidget* target = gui->GetActiveViewPort()->GetWidget();
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
        QApplication::sendEvent(target, &event);
    }
    // Turns the wheel over the first tile of the area, whichever tile is active. A notch is 120;
    // negative values go forward in the series, positive ones back.
    void Wheel(int delta)
    {
        QWidget* target = area->GetViewPort(0)->GetWidget();
        QWheelEvent event({5, 5}, target->mapToGlobal(QPointF(5, 5)), {}, {0, delta}, Qt::NoButton,
            Qt::NoModifier, Qt::NoScrollPhase, false);
        QApplication::sendEvent(target, &event);
    }

    std::shared_ptr<TGUIManager> gui = std::make_shared<TGUIManager>();
    std::shared_ptr<TViewerWindows> windows = std::make_shared<TViewerWindows>();
    IViewerWindow* window = nullptr;
    TSeriesGrid* grid = nullptr;
    // Shown() and Wheel() work on this area. A test may point it at another one, and must do so
    // before using them if the area in question is not the first.
    TSeriesArea* area = nullptr;
};

}

TEST_F(Grid, ShowsTheRightSliceAndKeepsItWhileResized)
{
    const auto series = MakeSeries(500);
    series->Connect(area);
    area->ShowView(50);
    // The odd size in the list makes the tile and the scaling come out uneven. One tile shows
    // slice 50, whose grey is 50, and a difference of 1 is left for rounding when the window is
    // applied.
    for (const QSize size : {QSize(900, 700), QSize(1200, 1000), QSize(801, 601)}) {
        window->GetWidget()->resize(size);
        QCoreApplication::processEvents();
        EXPECT_EQ(Shown(), std::vector({50}));
        const QImage picture = area->GetViewPort(0)->GetWidget()->grab().toImage();
        EXPECT_NEAR(qGreen(picture.pixel(picture.rect().center())), 50, 1) << size.width();
    }
}

TEST_F(Grid, PagesThroughTheSeries)
{
    const auto series = MakeSeries(10);
    series->Connect(area);
    area->SetLayout(2, 2);
    gui->SetActiveViewPort(area->GetViewPort(0));

    // What is shown and which tile is active after the key. The steps build on each other, so a
    // new one in the middle changes what the later ones start from.
    struct Step
    {
        Qt::Key key;
        std::vector<int> shown;
        int active;
    };
    // With two columns a key that leaves the page scrolls by a row, that is by two images. Right
    // from image 3 wants image 4: the page becomes 2 to 5 and image 4 sits in tile 2. Up from
    // image 7 wants 5, so the page goes back to 4 to 7 with 5 in tile 1. Left at the first image
    // changes nothing.
    const Step steps[] = {
        {Qt::Key_Left, {0, 1, 2, 3}, 0},
        {Qt::Key_Right, {0, 1, 2, 3}, 1},
        {Qt::Key_Down, {0, 1, 2, 3}, 3},
        {Qt::Key_Right, {2, 3, 4, 5}, 2},
        {Qt::Key_End, {6, 7, 8, 9}, 3},
        {Qt::Key_Up, {6, 7, 8, 9}, 1},
        {Qt::Key_Up, {4, 5, 6, 7}, 1},
        {Qt::Key_Home, {0, 1, 2, 3}, 0},
    };
    for (const Step& step : steps) {
        if (step.key == Qt::Key_PageDown || step.key == Qt::Key_PageUp)
            area->ScrollBy(step.key == Qt::Key_PageDown ? 2 : -2); // the keys are those of the next series
        else
            Press(step.key);
        EXPECT_EQ(Shown(), step.shown) << step.key;
        EXPECT_EQ(Active(), step.active) << step.key;
    }

    // Two half notches of a fine wheel are a whole one.
    for (int i = 0; i < 2; ++i)
        Wheel(-60);
    // A notch moves by one row of two images. Half a notch must be kept until the other half
    // comes: if each were rounded up, the page would start at 4, and if each were dropped, at 0.
    EXPECT_EQ(Shown(), std::vector({2, 3, 4, 5}));
    Wheel(120);
    EXPECT_EQ(Shown(), std::vector({0, 1, 2, 3}));
}

TEST_F(Grid, PagesThroughTheFramesOfAnImage)
{
    const auto series = std::make_shared<TSeries>(NodeKeys{.series = 3});
    // Both clips have five frames with the same greys, so the test goes by frame and view index,
    // not by pixels.
    series->Add(std::make_shared<TInstance>(NodeKeys{.instance = 1}, MakeSlice(0, 5)));
    series->Add(std::make_shared<TInstance>(NodeKeys{.instance = 2}, MakeSlice(0, 5)));
    series->Connect(area);
    gui->SetActiveViewPort(area->GetViewPort(0));
    const auto view = area->GetViewPort(0)->GetViewItem();
    // In a clip the vertical keys and the wheel step through frames: Down leads to frame 1, the
    // wheel to 2, and Up back to 1. Right leaves the clip for the next view although frames
    // remain.
    Press(Qt::Key_Down);
    Wheel(-120);
    EXPECT_EQ(view->GetFrameIndex(), 2);
    Press(Qt::Key_Up);
    EXPECT_EQ(view->GetFrameIndex(), 1);
    Press(Qt::Key_Right);
    EXPECT_EQ(Shown(), std::vector({1})) << "the next clip";
}

TEST_F(Grid, TakesKeysAndPanelsFromAnotherWindowWhereItIsScrolled)
{
    const auto series = MakeSeries(3);
    series->Connect(area);
    IViewerWindow& other = windows->CreateViewerWindow();
    other.GetWidget()->show();
    other.BringToFront();
    QCoreApplication::processEvents();
    // Asserted rather than expected: unless the other window has really taken over, the checks
    // after the wheel would hold without showing anything.
    ASSERT_TRUE(other.GetWidget()->isActiveWindow());
    ASSERT_EQ(gui->GetActiveSeriesArea(), other.GetSeriesGrid().GetSeriesArea(0));

    // The wheel goes to a tile of the first window while the second is active. It must scroll
    // there and also bring window and area back to being the active ones, so that the next key
    // works on what was scrolled.
    Wheel(-120);
    QCoreApplication::processEvents();
    EXPECT_EQ(Shown(), std::vector({1}));
    EXPECT_TRUE(window->GetWidget()->isActiveWindow());
    EXPECT_EQ(gui->GetActiveSeriesArea(), area);
}

TEST_F(Grid, KeepsTheActiveViewWhenAnAreaIsDividedAnew)
{
    const auto series = MakeSeries(10);
    series->Connect(area);
    area->SetLayout(2, 2);
    gui->SetActiveViewPort(area->GetViewPort(3));

    struct Case
    {
        int columns, rows;
        std::vector<int> shown;
        int active;
        // The rows that do not fit, which is the maximum of the scroll bar: the images divided by
        // the columns, rounded up, less the visible rows. For 10 images in 3 x 3 that is 4 - 3 =
        // 1.
        int hiddenRows;
    };
    // Image 3 is active throughout. Each expected page begins at the multiple of the tile count at
    // or below 3: two tiles begin at 2, three at 3, nine at 0. The active tile is 3 less that
    // start, so the image stays active while its tile changes.
    const Case cases[] = {
        {1, 1, {3}, 0, 9},
        {2, 1, {2, 3}, 1, 4},
        {1, 2, {2, 3}, 1, 8}, // as many tiles as before
        {3, 1, {3, 4, 5}, 0, 3},
        {3, 3, {0, 1, 2, 3, 4, 5, 6, 7, 8}, 3, 1},
    };
    for (const Case& c : cases) {
        area->SetLayout(c.columns, c.rows);
        EXPECT_EQ(Shown(), c.shown) << c.columns << " x " << c.rows;
        EXPECT_EQ(Active(), c.active) << c.columns << " x " << c.rows;
        EXPECT_EQ(area->findChild<QScrollBar*>()->maximum(), c.hiddenRows) << c.columns << " x " << c.rows;
    }
    // View and tile point at each other. After this many divisions a view could still name a tile
    // it had earlier, or one that has gone.
    for (int i = 0; i < area->GetViewPortCount(); ++i)
        EXPECT_EQ(area->GetViewPort(i)->GetViewItem()->GetViewPort(), area->GetViewPort(i));
}

TEST_F(Grid, KeysReachTheActiveViewPort)
{
    // focusWidget() names the child that has the focus within this window, or would get it once
    // the window is activated, so the checks do not depend on which window is in front.
    const auto focused = [&] { return window->GetWidget()->focusWidget(); };
    const auto series = MakeSeries(10);
    series->Connect(area);
    area->SetLayout(2, 2);
    area->ShowView(3);
    EXPECT_EQ(focused(), area->GetViewPort(3)->GetWidget());
    // Tile 3 held the focus and is removed here. The focus has to move to the tile that now shows
    // image 3, or the keys would go nowhere.
    area->SetLayout(1, 1);
    EXPECT_EQ(Shown(), std::vector({3}));
    EXPECT_EQ(Active(), 0);
    EXPECT_EQ(focused(), area->GetViewPort(0)->GetWidget()) << "the one before has gone";

    IViewPort* other = grid->GetSeriesArea(2)->GetViewPort(0);
    gui->SetActiveViewPort(other);
    EXPECT_EQ(focused(), other->GetWidget());
    // As a local with a parent, the field is destroyed at the end of the test, before the window,
    // and takes itself out of its parent then.
    QLineEdit field(window->GetWidget());
    field.show();
    field.setFocus();
    // The tile becomes active, but the focus stays in the field; otherwise the rest of the text
    // would be taken as commands.
    gui->SetActiveViewPort(area->GetViewPort(0));
    EXPECT_EQ(focused(), &field) << "somebody is typing";
}

TEST_F(Grid, FollowsASeriesThatGrowsAndGoes)
{
    // Counts the rebuilds and passes them on, so the area behaves as usual. The area member is
    // pointed at it below to let Shown() read its tiles.
    struct CountingArea : TSeriesArea
    {
        using TSeriesArea::TSeriesArea;
        int rebuilds = 0;
        void Rebuild() override
        {
            ++rebuilds;
            TSeriesArea::Rebuild();
        }
    } counting(*grid, nullptr);
    area = &counting;
    counting.SetLayout(5, 5);

    const auto series = MakeSeries(1);
    series->Connect(&counting);
    // Connecting may rebuild too, so the count starts afresh here and covers just the growth.
    counting.rebuilds = 0;
    // The 1999 additions happen without the event loop running in between, and must lead to one
    // rebuild together. A rebuild for each would make loading a long series slow.
    for (int i = 1; i < 2000; ++i)
        series->Add(MakeInstance(i));
    QCoreApplication::processEvents();
    EXPECT_EQ(counting.rebuilds, 1);
    EXPECT_EQ(Shown().back(), 24);

    // While locked, the area puts off its rebuild even when events are processed. Key 100 is slice
    // 0, so tile 0 keeps a view that is no longer in the series and Shown() gives -1 for it.
    counting.Lock();
    series->RemoveByKey(100);
    QCoreApplication::processEvents();
    EXPECT_EQ(Shown().front(), -1) << "locked: still the removed view";
    // Unlock() makes up for the rebuild at once, without the event loop. Each Unlock() needs its
    // Lock(); one too many throws.
    counting.Unlock();
    EXPECT_EQ(Shown().front(), 0);
    EXPECT_THROW(counting.Unlock(), Exception);

    series->ClearAll();
    EXPECT_EQ(counting.GetConnection(), nullptr);
    EXPECT_EQ(counting.GetViewPort(0)->GetViewItem(), nullptr);
}

TEST_F(Grid, KeepsTheShownImageWhenOthersComeAndGo)
{
    const auto series = std::make_shared<TSeries>(NodeKeys{.series = 3});
    // Events are processed after each addition, so every image arrives in a rebuild of its own, as
    // it would when images trickle in.
    const auto add = [&](int number) {
        const auto slice = MakeSlice(number);
        slice->instanceNumber = number;
        series->Add(std::make_shared<TInstance>(NodeKeys{.instance = number}, slice));
        QCoreApplication::processEvents();
    };
    series->Connect(area);
    for (const int number : {40, 20, 30})
        add(number);
    // The images are sorted by instance number, whatever the order they come in. Nobody has chosen
    // an image yet, so the tile stays at the start of the series and shows 20 rather than 40,
    // which came first.
    EXPECT_EQ(Shown(), std::vector({0}));
    EXPECT_EQ(area->GetViewPort(0)->GetViewItem()->GetImageItem()->GetInstanceNumber(), 20);

    // From here on image 30 is the chosen one and has to stay. With 10, 20, 25, 30, 35, 40 its
    // index goes from 1 to 3; once 20, 35 and 10 are removed, 25, 30, 40 are left and it is back
    // at 1.
    area->ShowView(1);
    for (const int number : {10, 25, 35})
        add(number);
    EXPECT_EQ(Shown(), std::vector({3}));
    EXPECT_EQ(area->GetViewPort(0)->GetViewItem()->GetImageItem()->GetInstanceNumber(), 30);

    for (const int number : {20, 35, 10})
        series->RemoveByKey(number);
    QCoreApplication::processEvents();
    EXPECT_EQ(Shown(), std::vector({1}));
    EXPECT_EQ(area->GetViewPort(0)->GetViewItem()->GetImageItem()->GetInstanceNumber(), 30);
}

TEST_F(Grid, ASeriesComesBackAsItWasLeft)
{
    const auto series = MakeSeries(200);
    const auto film = std::make_shared<TSeries>(NodeKeys{.series = 4});
    film->Add(std::make_shared<TInstance>(NodeKeys{.instance = 1}, MakeSlice(0, 5)));
    // The two series take turns in one area. The place in the stack and the frame in the clip
    // belong to the series, so each must find its own again: image 100 in the one, frame 1 in the
    // other.
    series->Connect(area);
    area->ShowView(100);
    film->Connect(area);
    EXPECT_EQ(Shown(), std::vector({0}));
    Press(Qt::Key_Down);
    series->Connect(area);
    EXPECT_EQ(Shown(), std::vector({100}));
    film->Connect(area);
    EXPECT_EQ(area->GetViewPort(0)->GetViewItem()->GetFrameIndex(), 1);
}

TEST_F(Grid, AFilmStaysWhenOneOfItsFramesCannotBeDecoded)
{
    const auto series = std::make_shared<TSeries>(NodeKeys{.series = 3});
    for (const int frames : {5, 1}) {
        const auto image = MakeSlice(0, frames);
        image->identity.sopInstanceUID = QString::number(frames);
        // The copy of the loader is taken before the new one is assigned, so decode is the
        // original; calling image->onLoadFrame in here would call this function again without end.
        image->onLoadFrame = [decode = image->onLoadFrame](int frame, PixelBlockPtr& pixels) {
            return frame == 0 ? TAcquisitionStatus::acqCodecFailure : decode(frame, pixels);
        };
        // The key is derived from the UID of the image, so that image and instance stand for the
        // same thing when a failure is traced from one to the other. The two UIDs differ because
        // the frame counts do.
        const int key = GetIDService().GetInstanceKey(image->identity.sopInstanceUID);
        series->Add(std::make_shared<TInstance>(NodeKeys{.instance = key}, image));
    }
    series->Connect(area);
    area->SetLayout(2, 1);
    const auto shownGrey = [&] {
        // grab() paints the tile at once, and with that asks for the frame. No event loop is
        // needed to see the picture.
        const QImage picture = area->GetViewPort(0)->GetWidget()->grab().toImage();
        return qGreen(picture.pixel(picture.width() / 2, picture.height() / 4));
    };
    const auto film = area->GetViewPort(0)->GetViewItem();
    film->SetFrameIndex(3);
    EXPECT_NEAR(shownGrey(), 3, 1);
    film->SetFrameIndex(0);
    // 16 is the grey of an empty tile. Frame 3 was shown just before, so this also proves that the
    // earlier picture does not stay on under the new frame number.
    EXPECT_EQ(shownGrey(), 16) << "no picture, nor that of another frame";
    // Painting the second tile brings on the failure, and the view is taken away once events are
    // processed. A single image has no other frame, whereas the film keeps its place and can still
    // show frame 4.
    area->GetViewPort(1)->GetWidget()->grab();
    QCoreApplication::processEvents();
    EXPECT_EQ(Shown(), std::vector({0, -1})) << "of a single image nothing is left to see";
    film->SetFrameIndex(4);
    EXPECT_NEAR(shownGrey(), 4, 1);
}

TEST_F(Grid, ImagesStayWhileTheirMediumIsAway)
{
    const auto series = std::make_shared<TSeries>(NodeKeys{.series = 3});
    const auto image = MakeSlice(0, 1);
    bool isAway = true;
    // The flag is captured by reference, so the loop below can bring the medium back without
    // another loader.
    image->onLoadFrame = [&, decode = image->onLoadFrame](int frame, PixelBlockPtr& pixels) {
        return isAway ? TAcquisitionStatus::acqAccessFailure : decode(frame, pixels);
    };
    const int key = GetIDService().GetInstanceKey(image->identity.sopInstanceUID);
    series->Add(std::make_shared<TInstance>(NodeKeys{.instance = key}, image));
    series->Connect(area);
    // A failed access differs from a failed decoding: the view stays, without a buffer, and the
    // next painting tries again. The order matters, as the second round shows that the first
    // failure was not final.
    for (const bool away : {true, false}) {
        isAway = away;
        area->GetViewPort(0)->GetWidget()->grab();
        QCoreApplication::processEvents();
        EXPECT_EQ(Shown(), std::vector({0}));
        EXPECT_EQ(image->GetImageBuffer(0) != nullptr, !away);
    }
}

TEST_F(Grid, SelectsByMouse)
{
    const auto series = MakeSeries(9);
    series->Connect(area);
    area->SetLayout(3, 3);
    struct Case
    {
        // The tile that is clicked. It becomes the active one in each case, also where the
        // selection stays as it was.
        int viewPort;
        Qt::KeyboardModifiers modifiers;
        std::vector<int> selected;
        // By default the button is released where it was pressed, which makes a click. Any farther
        // point makes a drag, and a drag leaves the selection alone.
        QPointF released = {5, 5};
        bool isTaken = false; // by a tool
    };
    // The cases build on each other. Shift selects from the last anchor and replaces what was
    // selected: 5, then Shift on 2, gives 2 to 5. Control toggles one image and moves the anchor.
    // Control with Shift changes neither, though tile 8 becomes active: the next Shift on 4 still
    // starts from 3 and gives 3 and 4, not 4 to 8.
    const Case cases[] = {
        {5, Qt::NoModifier, {}},
        {2, Qt::ShiftModifier, {2, 3, 4, 5}},
        {7, Qt::ControlModifier, {2, 3, 4, 5, 7}},
        {3, Qt::ControlModifier, {2, 4, 5, 7}},
        {8, Qt::ControlModifier | Qt::ShiftModifier, {2, 4, 5, 7}},
        {4, Qt::ShiftModifier, {3, 4}},
        {1, Qt::NoModifier, {3, 4}, {90, 90}}, // such as window and level
        {1, Qt::NoModifier, {3, 4}, {5, 5}, true},
        {0, Qt::NoModifier, {}},
    };
    for (const Case& c : cases) {
        // Bound anew for each case, since a tool left over from the case before would go on taking
        // the left button.
        FindService<TFilterAdapter>()->Bind(
            c.isTaken ? std::make_shared<IUserEvents>() : nullptr, Qt::LeftButton, Qt::NoModifier);
        QWidget* target = area->GetViewPort(c.viewPort)->GetWidget();
        // Qt tells the button that changed from those held after the event. A move therefore has
        // no button of its own but the left one held, and the release has nothing held any more.
        const auto send = [&](QEvent::Type type, QPointF at, Qt::MouseButton button, Qt::MouseButtons held) {
            QMouseEvent event(type, at, target->mapToGlobal(at), button, held, c.modifiers);
            QApplication::sendEvent(target, &event);
        };
        send(QEvent::MouseButtonPress, {5, 5}, Qt::LeftButton, Qt::LeftButton);
        send(QEvent::MouseMove, c.released, Qt::NoButton, Qt::LeftButton);
        send(QEvent::MouseButtonRelease, c.released, Qt::LeftButton, Qt::NoButton);
        std::vector<int> selected;
        for (const auto& view : area->GetViews())
            if (view->GetSelected())
                selected.push_back(area->GetConnection()->GetViews().IndexOf(view.get()));
        EXPECT_EQ(selected, c.selected) << c.viewPort;
        EXPECT_EQ(Active(), c.viewPort);
    }
}

// The second of two quick clicks comes as a double click.
TEST_F(Grid, TurnsAPageWithEveryClickAtTheEdge)
{
    const auto series = MakeSeries(9);
    series->Connect(area);
    area->SetLayout(1, 1);
    QWidget* target = area->GetViewPort(0)->GetWidget();
    // Five pixels from the right border of the tile, where a click turns the page instead of
    // selecting.
    const QPointF edge(target->width() - 5, 5);
    for (const auto press : {QEvent::MouseButtonPress, QEvent::MouseButtonDblClick})
        for (const auto type : {press, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, edge, target->mapToGlobal(edge), Qt::LeftButton,
                type == press ? Qt::LeftButton : Qt::NoButton, Qt::NoModifier);
            QApplication::sendEvent(target, &event);
        }
    // Two clicks lead from image 0 to image 2. If the double click were not taken as a press, the
    // test would end at 1.
    EXPECT_EQ(Shown(), std::vector({2}));
}

TEST_F(Grid, KeepsTheActiveAreaWhenItShrinks)
{
    grid->SetLayout(3, 3);
    area = grid->GetAreas()[8];
    const auto series = MakeSeries(3);
    series->Connect(area);
    const auto other = std::make_shared<TSeries>(NodeKeys{.series = 4});
    other->Add(MakeInstance(50));
    other->Connect(grid->GetSeriesArea(0));
    gui->SetActiveViewPort(area->GetViewPort(0));

    // Nine areas become four. The active one, last in the old grid, must be the same object in the
    // last place of the new one, with its index adjusted, while the series in area 0 loses its
    // connection.
    grid->SetLayout(2, 2);
    EXPECT_EQ(grid->GetSeriesArea(3), area);
    EXPECT_EQ(area->GetIndex(), 3);
    EXPECT_EQ(gui->GetActiveSeriesArea(), area);
    EXPECT_EQ(other->GetConnection(), nullptr);

    // Now an empty area is active. Being active is not enough to survive: the area with images
    // stays and becomes active in its place.
    gui->SetActiveViewPort(grid->GetSeriesArea(1)->GetViewPort(0));
    grid->SetLayout(1, 1);
    EXPECT_EQ(grid->GetSeriesArea(0), area) << "the only one with images, not the empty one";
    EXPECT_EQ(gui->GetActiveSeriesArea(), area);

    // Closing the window lets go of the series and of the active tile, so neither is left pointing
    // at destroyed widgets. The pointers to grid and area must not be used after this.
    window->Close();
    EXPECT_EQ(windows->GetCount(), 0);
    EXPECT_EQ(series->GetConnection(), nullptr);
    EXPECT_EQ(gui->GetActiveViewPort(), nullptr);
}

TEST_F(Grid, FramesTheActiveAndTheSelectedViews)
{
    const auto series = MakeSeries(1);
    series->Connect(area);
    IViewPort& viewPort = *area->GetViewPort(0);
    // Collects the different colours in the second pixel row from the top, which lies within the
    // frame. One colour means a solid line or no frame, two mean a dashed one.
    const auto colours = [&](IViewPort& tile) {
        const QImage picture = tile.GetWidget()->grab().toImage();
        QList<QRgb> found;
        for (int x = 0; x < picture.width(); ++x)
            if (!found.contains(picture.pixel(x, 1)))
                found << picture.pixel(x, 1);
        return found;
    };
    const QRgb focus = ColorFontConfig().FocusColor.Get().rgb();
    const QRgb selected = ColorFontConfig().SelectedColor.Get().rgb();
    constexpr QRgb background = qRgb(16, 16, 16);

    gui->SetActiveViewPort(&viewPort);
    EXPECT_EQ(colours(viewPort), QList({focus}));
    viewPort.GetViewItem()->SetSelected(true);
    EXPECT_THAT(colours(viewPort), testing::UnorderedElementsAre(focus, selected)) << "dashed";
    IViewPort& empty = *grid->GetSeriesArea(1)->GetViewPort(0);
    EXPECT_EQ(colours(empty), QList({background}));
    gui->SetActiveViewPort(&empty);
    EXPECT_EQ(colours(viewPort), QList({selected}));
    EXPECT_EQ(colours(empty), QList({focus}));
    // A point further in still has the background colour: being active draws a frame and does not
    // fill the tile.
    EXPECT_EQ(empty.GetWidget()->grab().toImage().pixel(9, 9), background);
}

TEST_F(Grid, TellsTheValueUnderTheMouse)
{
    const auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = 2,
        .columns = 2,
        .samplesPerPixel = 1,
        .bitsAllocated = 16,
        .bitsStored = 16,
        .highBit = 15,
        .isSigned = true,
        .photometricInterpretation = "MONOCHROME2"});
    image->modality = "CT";
    image->onLoadFrame = [](int, PixelBlockPtr& pixels) {
        // Stored row by row: -10 and 20 on top, 30 and 40 below. The negative value shows whether
        // the sign survives the reading of 16-bit pixels.
        const std::int16_t values[] = {-10, 20, 30, 40};
        pixels = std::make_shared<TPixelBlock>(sizeof values);
        std::memcpy(pixels->Bytes().data(), values, sizeof values);
        return TAcquisitionStatus::acqLoaded;
    };
    TDataset data;
    // Shown values are stored values times 2 plus 5: -10 becomes -15, 20 becomes 45, 30 becomes 65
    // and 40 becomes 85.
    data.SetFloat(tag::RescaleSlope, 2);
    data.SetFloat(tag::RescaleIntercept, 5);
    // The image gets the address of a local, so data has to be there as long as values are read
    // from it.
    image->dataset = &data;
    const auto series = std::make_shared<TSeries>(NodeKeys{.series = 3});
    series->Add(std::make_shared<TInstance>(NodeKeys{.instance = 1}, image));
    series->Connect(area);
    QWidget* tile = area->GetViewPort(0)->GetWidget();
    tile->grab(); // places the image

    const QPoint middle = tile->rect().center();
    // A whole tile width from the middle is outside the image on either side, where there is no
    // value to tell.
    const QPoint far(tile->width(), 0);
    const std::pair<QPoint, std::optional<double>> cases[] = {
        {middle + QPoint(-9, -9), -15},
        {middle + QPoint(9, -9), 45},
        {middle + QPoint(-9, 9), 65},
        {middle + far, std::nullopt},
        {middle - far, std::nullopt},
    };
    for (const auto& [point, value] : cases)
        EXPECT_EQ(PixelValueAt(*area->GetViewPort(0)->GetViewItem(), point), value) << point.x();

    // The status bar tells it, but never that of an image which has gone.
    QEnterEvent enter(middle, middle, tile->mapToGlobal(middle));
    QApplication::sendEvent(tile, &enter);
    QMouseEvent move(QEvent::MouseMove, middle + QPoint(9, 9), tile->mapToGlobal(middle + QPoint(9, 9)),
        Qt::NoButton, Qt::NoButton, Qt::NoModifier);
    QApplication::sendEvent(tile, &move);
    const auto* status = window->GetWidget()->findChild<QStatusBar*>()->findChild<QLabel*>();
    EXPECT_EQ(status->text(), "D = 85");
    series->Add(MakeInstance(2));
    // The mouse has not moved, but another image is under it now. The text must go with the old
    // image instead of waiting for the next move.
    Wheel(-120);
    EXPECT_EQ(Shown(), std::vector({1}));
    EXPECT_EQ(status->text(), "");
}

TEST_F(Grid, KeepsTheActiveImageWhenTheSeriesIsSorted)
{
    const auto series = MakeSeries(20);
    series->Connect(area);
    area->SetLayout(2, 1);
    area->ShowView(3);
    const auto view = gui->GetActiveViewItem();
    TViewsList& views = area->GetConnection()->GetViews();
    // Sorting both ways moves the images about. The active view must remain the same object and
    // still be in a tile, rather than the tile keeping its number and getting another image.
    for (const bool descending : {true, false}) {
        views.SetDescending(descending);
        views.Sort();
        EXPECT_EQ(gui->GetActiveViewItem(), view);
        EXPECT_TRUE(view->GetViewPort());
    }
    area->ShowView(15);
    {
        // The update ends with these braces, before events are processed, so the removal is
        // complete when the area looks at the list again.
        const ViewsUpdate update(views);
        views.RemoveView(*gui->GetActiveViewItem());
    }
    QCoreApplication::processEvents();
    // View 15 has gone and the former 16 has taken its index, so the page stays where it was
    // instead of jumping to the start.
    EXPECT_EQ(Shown(), std::vector({14, 15})) << "the place of the one that went";
}

TEST_F(Grid, AnImageOnTheFullScreenComesBackWhateverHappens)
{
    const auto other = MakeSeries(1);
    // Ways in which the full screen can end, each with a name for the failure message. The
    // functions capture by reference and read area when they run, so they work on the area set up
    // in that round.
    const std::pair<const char*, std::function<void()>> kEnds[] = {
        {"Escape", [&] { Press(Qt::Key_Escape); }},
        {"the same command",
            [&] {
                // The same call switches the full screen on and off, depending on whether the
                // image is there already.
                dynamic_cast<TViewerWindow&>(*window).SwitchFullScreen(
                    dynamic_cast<TViewPort&>(*gui->GetActiveViewPort()));
            }},
        {"its window comes to the front", [&] { window->BringToFront(); }},
        {"a dialog leaves the keys to its window", [&] { window->GetWidget()->activateWindow(); }},
        {"the keys go to another image",
            [&] { gui->SetActiveViewPort(grid->GetAreas()[0]->GetViewPort(0)); }},
        {"its tile goes", [&] { area->SetLayout(1, 1); }},
        {"its area goes",
            [&] {
                other->Connect(grid->GetAreas()[0]); // an empty one would go first
                // The active area survives when the grid shrinks, so another one has to be active
                // for this area to go.
                gui->SetActiveViewPort(grid->GetAreas()[0]->GetViewPort(0));
                grid->SetLayout(1, 1);
            }},
        {"its patient goes", [&] { area->Clear(); }},
    };
    for (const auto& [name, end] : kEnds) {
        // Some of the endings shrink the grid or the area, so each round sets up both again: the
        // second of two areas, with two tiles and image 1 active in the second tile.
        grid->SetLayout(2, 1);
        area = grid->GetAreas()[1];
        const auto series = MakeSeries(20);
        series->Connect(area);
        area->SetLayout(2, 1);
        area->ShowView(1);

        // The tile and the screen may be destroyed by the ending. A QPointer turns null then,
        // which the last check relies on.
        const QPointer<TViewPort> viewPort = dynamic_cast<TViewPort*>(gui->GetActiveViewPort());
        dynamic_cast<TViewerWindow&>(*window).SwitchFullScreen(*viewPort);
        const QPointer<QWidget> screen = viewPort->window();
        EXPECT_NE(screen, window->GetWidget());
        EXPECT_EQ(viewPort->size(), screen->size());
        EXPECT_EQ(gui->GetActiveViewPort(), viewPort) << "commands work on what is seen";
        Press(Qt::Key_Right);
        // Tile 1 alone is visible and shows image 1. Scrolling by a row of two would put image 3
        // there and pass over 2, so the page has to stay.
        EXPECT_EQ(Shown(), std::vector({0, 1})) << "a page further, one of two images would be left out";

        end();
        QCoreApplication::processEvents();
        EXPECT_TRUE(screen->isHidden()) << name;
        // Three outcomes are right: the tile has been destroyed, it is hidden, or it is back in
        // its area. A visible tile anywhere else would be a stray window.
        EXPECT_TRUE(!viewPort || !viewPort->isVisible() || viewPort->parentWidget() == area) << name;
    }
    // The fixture closes the window while an image is shown so.
    const auto series = MakeSeries(2);
    series->Connect(grid->GetAreas()[0]);
    dynamic_cast<TViewerWindow&>(*window).SwitchFullScreen(
        dynamic_cast<TViewPort&>(*grid->GetAreas()[0]->GetViewPort(0)));
}
