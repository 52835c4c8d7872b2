/*
 * Exercises series of made-up slices in a real viewer window: how stacks scroll together, play,
 * load, measure, prefetch and remember what the user did. The Stacks fixture registers the
 * services, opens a window with two by two areas and tears it all down again. Tests fill the areas
 * through Show or ShowPlanes, drive them by calls, mouse input or keys, and read the outcome back,
 * mostly as the index from Place. The settings in GUIConfig, the load actions and the service
 * registry are shared by the whole process, so whoever changes them has to put them back. The last
 * test stands apart and needs neither window nor services.
 */
#include "viewer/stack/Stack.h"

#include "data/buffers/BufferAllocator.h"
#include "data/container/DataContainer.h"
#include "data/container/ItemFiler.h"
#include "data/container/LoadActions.h"
#include "data/container/PatientTree.h"
#include "filters/annotation/ReferenceMark.h"
#include "filters/interaction/FilterAdapter.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/gui/GUIManager.h"
#include "support/ConfigFiles.h"
#include "support/ScopedService.h"
#include "support/StandardFilters.h"
#include "support/TestApplication.h"
#include "support/TestImageItem.h"
#include "support/WaitFor.h"
#include "viewer/grid/PixelValue.h"
#include "viewer/grid/RightButton.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesDrop.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/grid/ViewPort.h"
#include "viewer/inspector/HeaderInspector.h"
#include "viewer/stack/Cursor3D.h"
#include "viewer/stack/Prefetch.h"

#include "viewer/views/CompanionFiles.h"
#include "viewer/views/DicomViewFactory.h"
#include "viewer/views/FilterThread.h"
#include "viewer/window/ViewerWindow.h"
#include "viewer/window/ViewerWindows.h"

#include <QApplication>
#include <QMimeData>
#include <QTest>

#include <gtest/gtest.h>

namespace {

constexpr Vector3 kX{1, 0, 0};
constexpr Vector3 kY{0, 1, 0};
constexpr Vector3 kZ{0, 0, 1};

// Slices whose pixels are twice as high as wide; the value of a pixel is its column.
class Slices : public TestImageItem
{
public:
    // The first plane belongs to frame 0, and the step leads from one frame to the next. With a
    // single frame the step has no effect on the plane.
    Slices(const ImagePlane& first, Vector3 step, int frames = 1)
        : TestImageItem({.rows = 20,
                            .columns = 40,
                            .bitsAllocated = 16,
                            .bitsStored = 16,
                            .highBit = 15,
                            .photometricInterpretation = "MONOCHROME2"},
            frames)
        , m_first(first)
        , m_step(step)
    {
        modality = "CT";
        // Slices share this frame of reference unless ShowPlanes gives them another, so their
        // positions can be compared between areas.
        frameOfReferenceUID = "1.2.3";
        identity.studyInstanceUID = "1.2";
        // Pixels are made on demand: until LoadBuffer is called there is no buffer, which the
        // prefetch tests rely on.
        onLoadFrame = [](int, PixelBlockPtr& pixels) {
            // Two bytes for each of 20 x 40 pixels, 1600 in all; LargerThanTheMemoryAreSeenWhole
            // counts in the same unit.
            pixels = std::make_shared<TPixelBlock>(2 * 20 * 40);
            // The counter runs on over the rows and is reduced modulo 40, so pixel 45, in row 1,
            // gets the value 5.
            for (int i = 0; std::uint16_t & pixel : pixels->Words())
                pixel = static_cast<std::uint16_t>(i++ % 40);
            return TAcquisitionStatus::acqLoaded;
        };
    }
    // Shifts the first plane by whole steps: with a step of 2 mm along z, frame 3 lies at z = 6.
    FrameFacts GetFrameFacts(int frame) const override
    {
        ImagePlane plane = m_first;
        plane.position = plane.position + m_step * frame;
        return {.pixelSpacing = plane.spacing, .plane = plane};
    }

private:
    const ImagePlane m_first;
    const Vector3 m_step;
};

// Lies in the x-y plane at the origin. A column is 1 mm wide and a row 2 mm high, so row 5 is at y
// = 10.
const ImagePlane kAxial{{}, kX, kY, {1, 2}};

class Stacks : public testing::Test
{
protected:
    // The members below are built before this body runs, so the container, windows and adapter can
    // be registered here. Services come first, then InitializeAll, and only then the window that
    // uses them.
    Stacks()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterStandardFilters(services);
        services.Register<IFilter>(std::make_shared<TReferenceMarkFilter>());
        services.Register<IFilter>(std::make_shared<TMeasurementsFilter>());
        services.Register<TFilterThreadV2>(std::make_shared<TFilterThreadV2>());
        services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
        services.Register<IDataContainer2>(container);
        services.Register<IGUIManager>(gui);
        services.Register<IViewerWindows>(windows);
        services.Register(adapter);
        services.InitializeAll();
        window = &windows->CreateViewerWindow();
        window->GetSeriesGrid().SetLayout(2, 2);
        // A fixed size gives the tiles room, as tests press at fixed points such as (90, 40) and
        // measure distances on the screen.
        window->GetWidget()->resize(1000, 800);
        window->GetWidget()->show();
    }
    // Takes things down in the reverse direction: windows, then the patients, then the services
    // that both may still use.
    ~Stacks() override
    {
        // These settings outlive the fixture, so what one test switches on would otherwise change
        // how the next one scrolls.
        GUIConfig().ScrollSynchronized = false;
        GUIConfig().SyncBySlicePosition = false;
        GUIConfig().StacksOnly = true;
        while (windows->GetCount() > 0)
            windows->GetWindow(0)->Close();
        // Widgets given to deleteLater go only when this event is delivered. Sending it here
        // deletes them while the services are still there.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        container->GetPatientsList().ClearAll();
        TPluginServices::Instance().Shutdown();
    }

    // The cast is to a reference, so an area of another type throws std::bad_cast instead of
    // yielding null.
    TSeriesArea& Area(int index) const
    {
        return dynamic_cast<TSeriesArea&>(*window->GetSeriesGrid().GetSeriesArea(index));
    }
    // Slices at equal distances along a direction.
    std::shared_ptr<TSeries> Show(int area, const ImagePlane& first, Vector3 step, int count, int frames = 1)
    {
        // The series number is the area plus one, so each area gets a series of its own within one
        // study of one patient.
        const auto identifiers =
            TDicomIdfrs::CreateForInstance("P", "P", "1.2", QString::number(area + 1), "0");
        const auto series = container->GetOrAddSeries(identifiers);
        for (int i = 0; i < count; ++i) {
            ImagePlane plane = first;
            plane.position = plane.position + step * i;
            NodeKeys keys = KeysOf(identifiers);
            // Keys stay distinct for up to 100 slices an area: area 0 uses 1 to 100, area 1 begins
            // with 101.
            keys.instance = 100 * area + i + 1;
            // The step serves twice: it separates the instances here and the frames inside each of
            // them. A film is therefore one instance with several frames.
            series->Add(std::make_shared<TInstance>(keys, std::make_shared<Slices>(plane, step, frames)));
        }
        series->Connect(&Area(area));
        return series;
    }
    // One slice for each plane.
    void ShowPlanes(int area, const std::vector<ImagePlane>& planes, const char* frameOfReference = "1.2.3")
    {
        // A count of zero yields an empty series that is already connected to the area. The slices
        // arrive afterwards, so the caller has to let events run before it relies on what is
        // shown.
        const auto series = Show(area, {}, {}, 0);
        for (const ImagePlane& plane : planes) {
            const auto slice = std::make_shared<Slices>(plane, kZ);
            slice->frameOfReferenceUID = frameOfReference;
            // Numbers start at 1 and rise in the order of the planes, so an index in the stack is
            // also an index into the given planes.
            slice->instanceNumber = series->GetCount() + 1;
            series->Add(std::make_shared<TInstance>(
                NodeKeys{.instance = 1000 * area + slice->instanceNumber}, slice));
        }
    }
    // Index of the image at which the area stands, counted from 0. For a film it is the frame.
    int Place(int area) const { return TStack(Area(area)).GetIndex(); }
    // The button is entered both as the one that changed and as the one held down, also for moves
    // and releases.
    static MouseInput Input(QPoint position, Qt::MouseButton button, Qt::KeyboardModifiers keys = {})
    {
        return {position, button, button, keys};
    }
    // Sent straight to the widget of the active view port, so it needs no keyboard focus and has
    // been handled on return. An active view port must have been set.
    void Press(int key, Qt::KeyboardModifiers keys = {})
    {
        QKeyEvent event(QEvent::KeyPress, key, keys);
        QApplication::sendEvent(gui->GetActiveViewPort()->GetWidget(), &event);
    }

    std::shared_ptr<TDataContainer2> container = std::make_shared<TDataContainer2>();
    std::shared_ptr<TGUIManager> gui = std::make_shared<TGUIManager>();
    std::shared_ptr<TViewerWindows> windows = std::make_shared<TViewerWindows>();
    std::shared_ptr<TFilterAdapter> adapter = std::make_shared<TFilterAdapter>();
    IViewerWindow* window = nullptr;
};

}

// Covers following by count, following by position, and areas with several tiles. Area 2 is cut in
// another direction and has to stay at 0 as long as only stacks in one tile follow.
TEST_F(Stacks, ScrollTogether)
{
    Show(0, kAxial, kZ * 2, 10);
    Show(1, kAxial, kZ * 3, 8);
    Show(2, {{}, kY, kZ, {2, 1}}, kX, 20); // sagittal
    Show(3, kAxial, kZ * 2, 1, 10);        // a film
    gui->SetActiveViewPort(Area(0).GetViewPort(0));
    GUIConfig().ScrollSynchronized = true;
    const auto places = [&] { return std::vector{Place(0), Place(1), Place(2), Place(3)}; };

    Area(0).MoveThroughStack(4);
    EXPECT_EQ(places(), std::vector({4, 4, 0, 4}));
    // Area 0 stops at its last image, 9, and area 1 at 7, since it has only eight slices.
    Area(0).MoveThroughStack(20);
    EXPECT_EQ(places(), std::vector({9, 7, 0, 9})) << "the others go as far as they can";
    Area(0).MoveThroughStack(1);
    EXPECT_EQ(places(), std::vector({9, 7, 0, 9})) << "none goes on alone";
    // Area 1 goes from 7 to 5 while area 0 goes from 9 to 5: the two places that area 1 couldn't
    // follow are made up first, so the stacks meet again.
    Area(0).MoveThroughStack(-4);
    EXPECT_EQ(places(), std::vector({5, 5, 0, 5})) << "together again";
    Area(0).MoveThroughStack(4);
    // The second argument lets the film wrap: from its last frame, 9, one step on leads to 0, and
    // the others go there with it.
    Area(3).MoveThroughStack(1, true);
    EXPECT_EQ(places(), std::vector({0, 0, 0, 0})) << "a film begins anew";

    GUIConfig().SyncBySlicePosition = true;
    // Area 0 has 2 mm between slices and area 1 has 3 mm, so image 6 at 12 mm corresponds to image
    // 4 there.
    Area(0).MoveThroughStack(6); // to 12 mm
    EXPECT_EQ(places(), std::vector({6, 4, 0, 6}));
    // With four tiles area 1 no longer follows while StacksOnly is set, hence it keeps its 4
    // below.
    Area(1).SetLayout(2, 2);
    Area(0).MoveThroughStack(-3);
    EXPECT_EQ(places(), std::vector({3, 4, 0, 3})) << "several tiles stay";

    GUIConfig().StacksOnly = false;
    GUIConfig().SyncBySlicePosition = false;
    Area(1).ScrollBy(-2);
    std::vector<int> tiles;
    // Area 0 starts at 3. Its first steps add up to 1, 2 and 3, which area 1 rounds down to rows
    // of two: 0, 2, 2. After the way back, 9 is cut to 6 because area 0 ends at image 9, and area
    // 1 can't begin later than 4 with eight images in four tiles.
    for (const int images : {1, 1, 1, -3, 9, -6}) {
        Area(0).MoveThroughStack(images);
        tiles.push_back(Place(1));
    }
    EXPECT_EQ(tiles, std::vector({0, 2, 2, 0, 4, 0})) << "by whole rows";
}

// Within a window the user compares whom he likes.
TEST_F(Stacks, OfAnotherPatientDontFollowIntoAnotherWindow)
{
    ISeriesGrid& others = windows->CreateViewerWindow().GetSeriesGrid();
    others.SetLayout(2, 1);
    for (const int area : {0, 1, 2, 3}) {
        const auto series = Show(area, kAxial, kZ * 2, 10);
        // Areas 1 and 3 belong to the second patient, so each window shows both patients side by
        // side.
        for (const auto& slice : series->GetReadAccess())
            dynamic_cast<Slices&>(*slice->GetDataItem()).identity.patientID = area % 2 ? "next" : "first";
        // Connecting to an area of the second window moves areas 2 and 3 there; they become its
        // areas 0 and 1.
        if (area >= 2)
            series->Connect(others.GetSeriesArea(area - 2));
    }
    QCoreApplication::processEvents();
    gui->SetActiveViewPort(Area(0).GetViewPort(0));
    GUIConfig().ScrollSynchronized = true;
    Area(0).MoveThroughStack(4);
    const auto place = [&](int area) {
        return TStack(dynamic_cast<TSeriesArea&>(*others.GetSeriesArea(area))).GetIndex();
    };
    // In the first window both patients follow to 4. In the second only the one who is also shown
    // in the active area does.
    EXPECT_EQ((std::vector{Place(0), Place(1), place(0), place(1)}), (std::vector{4, 4, 4, 0}));
}

// When several images lie at one place, or one series holds several directions, the follower must
// choose the image that matches what it showed before.
TEST_F(Stacks, FollowWithImagesOfTheSameKind)
{
    const auto planes = [](const ImagePlane& first, Vector3 step, int times = 1) {
        std::vector<ImagePlane> all;
        for (int i = 0; i < 10 * times; ++i) {
            all.push_back(first);
            // The division is between integers, so with three images a place, i = 3, 4 and 5 all
            // lie one step from the first.
            all.back().position = first.position + step * (i / times);
        }
        return all;
    };
    ShowPlanes(0, planes(kAxial, kZ * 2));
    ShowPlanes(1, planes(kAxial, kZ * 2, 3)); // three strengths at each place
    const auto diffusion = Area(1).GetConnection()->GetSeries();
    // Index 12 is the first of the three at place 4. From there on each image sits one index lower
    // than 3 * place + strength.
    diffusion->Remove(*diffusion->Get(3 * 4)); // one of them was lost
    auto survey = planes(kAxial, kZ * 6);
    for (const ImagePlane& coronal : planes({{0, 0, 40}, kX, kZ * -1, {1, 1}}, kY * 4))
        survey.push_back(coronal);
    ShowPlanes(2, survey);
    // Another frame of reference, 600 mm away: positions can't be compared, so this stack has to
    // go along by the way the active one moves.
    ShowPlanes(3, planes({{0, 0, -600}, kX, kY, {1, 2}}, kZ * 2), "of another day");
    QCoreApplication::processEvents();
    gui->SetActiveViewPort(Area(0).GetViewPort(0));
    GUIConfig().ScrollSynchronized = true;
    GUIConfig().SyncBySlicePosition = true;
    // Image 2 is the third strength at the first place, and the follower has to keep to that
    // strength.
    Area(1).ShowView(2);
    gui->SetActiveViewPort(Area(0).GetViewPort(0));

    std::vector<std::vector<int>> places;
    // Area 0 visits places 1, 3, 4, 5 and 0. The third strength is then at 5, 11, 13 and 16, the
    // last two shifted by the lost image, and at 2. The survey has axial slices every 6 mm, so 2
    // mm gives image 0, 6 and 8 mm give 1, and 10 mm gives 2; its coronal images from index 10 on
    // are never chosen.
    for (const int images : {1, 2, 1, 1, -5}) {
        Area(0).MoveThroughStack(images);
        places.push_back({Place(1), Place(2), Place(3)});
    }
    EXPECT_EQ(
        places, (std::vector<std::vector<int>>{{5, 0, 1}, {11, 1, 3}, {13, 1, 4}, {16, 2, 5}, {2, 0, 0}}));
}

// Pressing on a pixel turns it into a point in space, brings the other areas to that point and
// marks it until the button is released.
TEST_F(Stacks, ShowTheSpotUnderTheCursor)
{
    Show(0, kAxial, kZ * 2, 10);
    Show(1, {{}, kY, kZ, {2, 1}}, kX, 40); // sagittal
    Show(2, kAxial, kZ * 2, 1, 10);
    Area(0).SetLayout(2, 2);
    Area(0).ShowView(3);
    QCoreApplication::processEvents();
    Area(0).GetViewPort(3)->GetWidget()->grab(); // places the image
    IViewPort& pressed = *Area(0).GetViewPort(3);
    const auto transform = pressed.GetViewItem()->GetTransformInfo();
    // The half leads to the centre of column 30 and row 5. On image 3 that is x = 30, y = 5 * 2 =
    // 10 and z = 3 * 2 = 6.
    const QPoint spot = transform->ImageToScreen({30.5, 5.5}).toPoint();

    adapter->Bind(std::make_shared<TCursor3D>(nullptr), Qt::RightButton, Qt::ShiftModifier);
    adapter->MouseDown(pressed, Input(spot, Qt::RightButton, Qt::ShiftModifier));
    // The press leaves the area with one tile, which shows the image that was pressed on.
    EXPECT_EQ(Area(0).GetViewPortCount(), 1);
    EXPECT_EQ(Place(0), 3);
    EXPECT_EQ(Place(1), 30);
    EXPECT_EQ(Place(2), 3);
    const auto marked = GetReferenceMarkFilter()->GetPoint();
    ASSERT_TRUE(marked);
    // The press falls on a whole screen pixel, so the point may be a little off the centre.
    EXPECT_LT((marked->point - Vector3{30, 10, 6}).Length(), 0.5);

    // The tile that is left goes on with the drag.
    IViewPort& left = *Area(0).GetViewPort(0);
    // Painted once more because the tile has grown with the new layout; the old transformation
    // would give a wrong point.
    left.GetWidget()->grab();
    const QPoint next = left.GetViewItem()->GetTransformInfo()->ImageToScreen({10.5, 5.5}).toPoint();
    // No shift key this time: a drag that has begun stays with its tool until the release.
    adapter->MouseMove(left, Input(next, Qt::RightButton));
    EXPECT_EQ(Place(1), 10);
    adapter->MouseUp(left, Input(next, Qt::RightButton));
    EXPECT_FALSE(GetReferenceMarkFilter()->GetPoint());
    // A grab left behind would send later mouse events to the wrong widget.
    EXPECT_EQ(QWidget::mouseGrabber(), nullptr);
}

TEST_F(Stacks, PlayRoundAndRound)
{
    Show(0, kAxial, kZ, 3);
    TCine& cine = Area(0).GetCine();
    Area(0).SetLayout(2, 1);
    // Playing needs a single tile.
    EXPECT_FALSE(cine.CanPlay());
    Area(0).SetLayout(1, 1);
    for (const auto& view : Area(0).GetViewList())
        view->GetImageItem()->LoadBuffer(0);
    // A rate above the limit is cut to kFastest instead of being refused.
    cine.SetFrameRate(1000);
    EXPECT_EQ(cine.GetFrameRate(), TCine::kFastest);
    cine.StartCine();
    // Seeing the last image and after it the first one proves that the film wraps.
    EXPECT_TRUE(WaitFor([&] { return Place(0) == 2; }));
    EXPECT_TRUE(WaitFor([&] { return Place(0) == 0; }));
    EXPECT_GT(cine.GetMeasuredFrameRate(), 0);
    // Switching to full screen must not stop the film, while emptying the area must.
    dynamic_cast<TViewerWindow&>(*window).SwitchFullScreen(dynamic_cast<TViewPort&>(*Area(0).GetViewPort(0)));
    EXPECT_TRUE(cine.IsPlaying());
    Area(0).Clear();
    EXPECT_FALSE(cine.IsPlaying());
}

// A press of the measuring tool has to stop the film at once, and the graphic must belong to the
// frame that was visible at the press.
TEST_F(Stacks, StopWhereTheUserMeasures)
{
    Show(0, kAxial, kZ, 1, 3);
    Area(0).SetLayout(1, 1);
    IViewPort& tile = *Area(0).GetViewPort(0);
    for (int frame = 0; frame < 3; ++frame)
        tile.GetViewItem()->GetImageItem()->LoadBuffer(frame);
    Area(0).GetCine().StartCine();
    ASSERT_TRUE(WaitFor([&] { return Place(0) == 1; }));

    const auto tool = GetMeasurementsFilter();
    tool->Take(FindGraphicKind("TKVUDistance"));
    // The press alone stops the film, before any distance has been drawn.
    tool->MouseDown(tile, Input({40, 40}, Qt::LeftButton));
    EXPECT_FALSE(Area(0).GetCine().IsPlaying());
    tool->MouseUp(tile, Input({90, 40}, Qt::LeftButton));
    const auto graphics = FindMeasurements(*tile.GetViewItem())->GetValues().graphics;
    ASSERT_EQ(graphics.size(), 1u);
    EXPECT_EQ(graphics[0].frame, 1);
}

// An untouched area jumps to whichever image becomes the first while loading. Once the user has
// begun to measure it has to stay.
TEST_F(Stacks, StayWhereTheUserMeasuresWhileTheyLoad)
{
    const auto series = Show(0, kAxial, kZ, 1);
    Area(0).SetLayout(1, 1);
    IViewPort& tile = *Area(0).GetViewPort(0);
    const auto first = tile.GetViewItem();
    const auto bringEarlierOne = [&](int number) {
        const auto slice = std::make_shared<Slices>(kAxial, kZ);
        slice->instanceNumber = number;
        // The key rises as the number falls, 51 for -1 and 52 for -2, so the new slice can come
        // first only by its instance number.
        series->Add(std::make_shared<TInstance>(NodeKeys{.instance = 50 - number}, slice));
        QCoreApplication::processEvents();
    };
    bringEarlierOne(-1);
    const auto shown = tile.GetViewItem();
    EXPECT_NE(shown, first) << "a series begins with its first image";

    const auto tool = GetMeasurementsFilter();
    tool->Take(FindGraphicKind("TKVUDistance"));
    tool->MouseDown(tile, Input({40, 40}, Qt::LeftButton));
    // Arrives between press and release, when the graphic isn't finished yet.
    bringEarlierOne(-2);
    EXPECT_EQ(tile.GetViewItem(), shown);
    tool->MouseUp(tile, Input({90, 40}, Qt::LeftButton));
    // The finished measurement holds the view just as the drag did.
    bringEarlierOne(-3);
    EXPECT_EQ(tile.GetViewItem(), shown);
    EXPECT_EQ(FindMeasurements(*shown)->GetValues().graphics.size(), 1u);
}

// Only a click after loading has begun counts as turning to an area. An earlier one doesn't keep
// the loaded series from becoming active.
TEST_F(Stacks, KeepTheUserWhoTurnedToThemWhileTheyLoaded)
{
    const ScopedService<ISeriesPlacement> placement(std::make_shared<TSeriesPlacement>());
    for (const bool isLate : {false, true}) {
        TItemFiler filer(*container);
        const auto request = TLoadAction::CreateForFiles({"scout", "first", "second"});
        request->SetShowWhenLoaded(true);
        GetLoadActions().Add(request);
        const auto load = [&](const char* series) {
            const auto slice = std::make_shared<Slices>(kAxial, kZ);
            slice->identity = {"P", "P", "1.2", series, QString::number(request->GetLoadedCount())};
            filer.File({.action = request}, slice);
            QCoreApplication::processEvents();
        };
        const auto click = [&] { QTest::mouseClick(Area(1).GetViewPort(0)->GetWidget(), Qt::LeftButton); };
        gui->SetActiveViewPort(Area(1).GetViewPort(0));
        if (!isLate)
            click();
        // Two series arrive before the late click, and the request is still one file short of its
        // three.
        load("1");
        load("2");
        if (isLate)
            click();
        load("2");
        filer.ShowWhatWasAskedFor();
        // With the early click area 0 becomes active; with the late one the user stays in area 1.
        EXPECT_EQ(gui->GetActiveSeriesArea()->GetIndex(), isLate ? 1 : 0);
        // The next round needs an empty list and an empty container, or it would find the series
        // of this one.
        GetLoadActions().Clear();
        container->GetPatientsList().ClearAll();
    }
}

// Somebody works with the present study, or watches a film of it, while an earlier one is on its way.
TEST_F(Stacks, GiveTheirPlaceToTheOneThatWasAskedFor)
{
    const ScopedService<ISeriesPlacement> placement(std::make_shared<TSeriesPlacement>());
    window->GetSeriesGrid().SetLayout(1, 1);
    struct Case
    {
        const char* name;
        std::function<void()> meanwhile;
        int areas;
        const char* active; // the series in the end
    };
    const auto turnWheel = [&] {
        // The handler reports here whether it used the wheel; the test has no need of the answer.
        bool handled = false;
        Area(0).MouseWheelDown(*Area(0).GetViewPort(0), {}, handled);
    };
    // The user works with the wheel and then picks the second earlier series himself, so that
    // choice has to last.
    const auto showSecond = [&] {
        turnWheel();
        container->GetOrAddSeries(TDicomIdfrs::CreateForInstance("P", "P", "1.3", "prior 2", "0"))
            ->Connect(&Area(0));
        gui->SetActiveViewPort(Area(0).GetViewPort(0));
    };
    // With one area the requested series takes the place even from a user who turned the wheel.
    // With two he keeps his series. A wrapping step, as a film makes it, doesn't count as his
    // work.
    const Case cases[] = {
        {"the wheel", turnWheel, 1, "prior 1"},
        {"the wheel beside it", turnWheel, 2, "present"},
        {"a film beside it", [&] { Area(0).MoveThroughStack(1, true); }, 2, "prior 1"},
        {"another of its series", showSecond, 1, "prior 2"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        window->GetSeriesGrid().SetLayout(c.areas, 1);
        TItemFiler filer(*container);
        // Runs on over both studies, so no two images of a case get the same identifier.
        int number = 0;
        const auto load = [&](const auto& request, const char* study, const char* series) {
            const auto slice = std::make_shared<Slices>(kAxial, kZ);
            slice->identity = {"P", "P", study, series, QString::number(++number)};
            filer.File({.action = request}, slice);
            QCoreApplication::processEvents();
        };
        for (int i = 0; i < 5; ++i)
            load(TLoadAction::CreateForFiles({"x"}), "1.2", "present");
        gui->SetActiveViewPort(Area(0).GetViewPort(0));

        const auto request = TLoadAction::CreateForFiles({"a", "b", "c"});
        request->SetShowWhenLoaded(true);
        GetLoadActions().Add(request);
        load(request, "1.3", "prior 1");
        load(request, "1.3", "prior 2");
        c.meanwhile();
        load(request, "1.3", "prior 1");
        filer.ShowWhatWasAskedFor();
        const auto shown = gui->GetActiveSeriesArea()->GetConnection();
        ASSERT_TRUE(shown);
        EXPECT_EQ(shown->GetSeries()->Get(0)->GetDataItem()->GetSeriesInstanceUID(), c.active);
        GetLoadActions().Clear();
        container->GetPatientsList().ClearAll();
    }
}

// Images of a stack have a header each, so the inspector shows none while they rush by. The frames
// of a film share one, which can stay.
TEST_F(Stacks, HaveNoHeaderWhileTheyPlay)
{
    Show(0, kAxial, kZ, 3);
    Show(1, kAxial, kZ, 1, 3);
    THeaderInspectorForm inspector(nullptr);
    inspector.show();
    const auto* table = inspector.findChild<THeaderModel*>();
    for (const int area : {0, 1}) {
        SCOPED_TRACE(area);
        const auto shown = [&] { return Area(area).GetViewPort(0)->GetViewItem()->GetDataItem(); };
        Area(area).SetLayout(1, 1);
        gui->SetActiveViewPort(Area(area).GetViewPort(0));
        EXPECT_EQ(table->GetItem(), shown());
        for (int i = 0; i < 3; ++i) {
            // For area 0 this gives three items with one frame each, for area 1 the same item with
            // frames 0 to 2.
            const StackImage image = TStack(Area(area)).GetImage(i);
            image.item->LoadBuffer(image.frame);
        }
        Area(area).GetCine().StartCine();
        EXPECT_TRUE(WaitFor([&] { return Place(area) == 2; }));
        EXPECT_EQ(table->GetItem(), area == 0 ? nullptr : shown()) << "a film has one header";
        Area(area).GetCine().StopCine();
        // The header may come back with a delay after the stop, hence the wait.
        EXPECT_TRUE(WaitFor([&] { return table->GetItem() == shown(); }));
    }
}

// Settings of an image survive taking its series out of the area and connecting it again.
TEST_F(Stacks, OpenEachImageAsItWasLeft)
{
    TPluginServices::Instance().Register(std::make_shared<TCompanionFiles>());
    const auto series = Show(0, kAxial, kZ, 3);
    // Tells for each view whether its orientation differs from the default one.
    const auto turned = [&] {
        std::vector<bool> result;
        for (const auto& view : Area(0).GetViewList())
            result.push_back(std::dynamic_pointer_cast<TLTransformationFS>(
                                 view->FindFilterSetting(filterid::Transformation))
                                 ->GetValues()
                                 .orientation
                != Orientation());
        return result;
    };
    GetLTransformFilter()->RotateRight(*Area(0).GetViewList()[0]);
    // When set, the state of the first image holds for all of the series; otherwise each image
    // keeps its own.
    ConfigValue<bool>& firstStands = GUIConfig().OnlyWritePFilesForCTorMRFirstImage;
    for (const bool stands : {false, true}) {
        // The views have to be made anew, because the setting shows its effect when a series is
        // opened. Only the first image was turned, so the others follow it in the second round
        // alone.
        series->Disconnect(&Area(0));
        firstStands = stands;
        series->Connect(&Area(0));
        EXPECT_EQ(turned(), std::vector({true, stands, stands}));
    }
    // The destructor of the fixture doesn't reset this setting, so it is done here.
    firstStands = false;
}

// The program may be killed before the view closes.
TEST_F(Stacks, HaveWhatTheUserDoesInFilesWhileTheyAreOpen)
{
    const ConfigFiles files;
    const auto companions = std::make_shared<TCompanionFiles>();
    TPluginServices::Instance().Register<IApplication>(std::make_shared<TestApplication>(files.Path("")));
    TPluginServices::Instance().Register(companions);
    companions->Initialize();
    Show(0, kAxial, kZ, 3);
    const auto view = Area(0).GetViewList()[1];
    auto& image = dynamic_cast<TestImageItem&>(*view->GetDataItem());
    // Only paths are assigned: no image file is written there, so every file found in that folder
    // later is a companion.
    image.pictureFolder = files.Path("PIC/");
    image.SetFileName(files.Path("PIC/6/7/I0001267.001"));
    dynamic_cast<TestImageItem&>(*Area(0).GetViewList()[2]->GetDataItem()) // isn't stored yet
        .SetFileName(files.Path("Temp/Scans-1/SCAN1.~dcm"));
    dynamic_cast<TestImageItem&>(*Area(0).GetViewList()[0]->GetDataItem()) // the user's own
        .SetFileName(files.Path("Scans-2026/SCAN0001.dcm"));
    files.Write("Scans-2026/SCAN0001.dcm", "image");
    const auto draw = [&](double x) {
        EditValues(*FindMeasurements(*view), nullptr, [&](MeasurementValues& values) {
            values.graphics.push_back({.kind = FindGraphicKind("TKVUDistance"), .points = {{0, 0}, {x, 3}}});
        });
    };
    // Flushes before it reads; the entry is searched for in the whole text, whichever graphic it
    // belongs to.
    const auto isWritten = [&](const char* entry) {
        companions->Flush();
        return files.Read("PIC/6/7/M0001267.001").contains(entry);
    };
    // Points count from 0, so Point#001 is the end of the line, at x = 7.
    draw(7);
    EXPECT_TRUE(isWritten("Point#001.X=7"));
    draw(8);
    EXPECT_TRUE(WaitFor([&] { return isWritten("Point#001.X=8"); }))
        << "those that follow soon are collected";
    // Both graphics went to one file. The image itself was never written, so the measurements are
    // all there is.
    EXPECT_EQ(QDir(files.Path("PIC/6/7")).entryList(QDir::Files).size(), 1);

    // All three views change, also the one whose file belongs to the user, so a companion beside
    // it would show up below.
    for (const auto& each : Area(0).GetViewList())
        ReplaceSetting<TWindowLevelFS>(*GetWindowLevelFilter(), *each, SettingScope::View,
            [](WindowLevelValues& values) { values.window = 350; });
    for (const char* name : {"PIC/6/7/P0001267.001", "Temp/Scans-1/PCAN1.~dcm"})
        EXPECT_TRUE(WaitFor([&] {
            companions->Flush();
            return files.Read(name).contains("Window=350");
        })) << name;
    // Nothing may be written beside the user's own file, even though its window was changed too.
    EXPECT_EQ(QDir(files.Path("Scans-2026")).entryList(QDir::Files), QStringList("SCAN0001.dcm"));
}

// Going to another image of the same series keeps a drag alive; another series in the tile ends
// it, and the tool is told exactly once.
TEST_F(Stacks, KeepTheToolWhileTheyPlay)
{
    struct Tool : IUserEvents
    {
        void MouseLost() override { ++losses; }
        int losses = 0;
    };
    const auto tool = std::make_shared<Tool>();
    adapter->Bind(tool, Qt::LeftButton, Qt::ControlModifier);
    Show(0, kAxial, kZ, 3);
    const auto other = Show(1, kAxial, kZ, 3);
    IViewPort& tile = *Area(0).GetViewPort(0);
    gui->SetActiveViewPort(&tile);
    adapter->MouseDown(tile, Input({5, 5}, Qt::LeftButton, Qt::ControlModifier));
    Area(0).MoveToImage(1);
    QCoreApplication::processEvents();
    EXPECT_EQ(tool->losses, 0);
    other->Connect(&Area(0));
    QCoreApplication::processEvents();
    EXPECT_EQ(tool->losses, 1) << "another series";
}

// As seen on the screen, also when the image is turned.
TEST_F(Stacks, KeysMoveTheImageTowardsThem)
{
    Show(0, kAxial, kZ, 1);
    gui->SetActiveViewPort(Area(0).GetViewPort(0));
    IViewPort& tile = *Area(0).GetViewPort(0);
    const QPointF corner(1, 1);
    // Painting brings the transformation up to date after a key or a turn; without it the old
    // place would be returned.
    const auto cornerOnScreen = [&] {
        tile.GetWidget()->grab();
        return tile.GetViewItem()->GetTransformInfo()->ImageToScreen(corner);
    };
    // Four quarter turns cover every upright position. The keys must act along the screen each
    // time, not along the image.
    for (int turns = 0; turns < 4; ++turns) {
        const QPointF before = cornerOnScreen();
        const double fitted = tile.GetViewItem()->GetTransformInfo()->GetScale();
        Press(Qt::Key_6, Qt::KeypadModifier);
        const QPointF moved = cornerOnScreen() - before;
        EXPECT_GT(moved.x(), 1) << turns;
        EXPECT_NEAR(moved.y(), 0, 1e-6) << turns;
        Press(Qt::Key_7, Qt::KeypadModifier | Qt::ControlModifier);
        const QPointF enlarged = cornerOnScreen();
        // Pixel (1, 1) is at the top left only while the image isn't turned, so later rounds skip
        // this check.
        EXPECT_TRUE(turns > 0 || QRectF(tile.GetWidget()->rect()).contains(enlarged)) << "top left";
        const double zoom = tile.GetViewItem()->GetTransformInfo()->GetScale();
        EXPECT_GT(zoom, 2 * fitted) << turns;
        // Returns to the fitted size and undoes the shift as well, so the corner is back where the
        // round began.
        Press(Qt::Key_0, Qt::KeypadModifier | Qt::ControlModifier);
        EXPECT_LT((cornerOnScreen() - before).manhattanLength(), 1e-6) << turns;
        GetLTransformFilter()->RotateRight(*tile.GetViewItem());
    }
}

// The value of a pixel is its column, so the smallest and largest values tell which columns the
// rectangle covers.
TEST_F(Stacks, TellTheValuesInARectangle)
{
    Show(0, kAxial, kZ, 1);
    IViewPort& tile = *Area(0).GetViewPort(0);
    tile.GetWidget()->grab();
    const IViewItem& view = *tile.GetViewItem();
    const auto at = [&](double x, double y) {
        return view.GetTransformInfo()->ImageToScreen({x, y}).toPoint();
    };
    // From the middle of column 5 to the middle of column 12, both included, hence 5 to 12.
    EXPECT_EQ(ValuesIn(view, QRect(at(5.5, 3.5), at(12.5, 8.5))), (PixelRange{5, 12}));
    EXPECT_EQ(ValuesIn(view, QRect(at(12.5, 8.5), QSize(1, 1))), (PixelRange{12, 12}));
    // Entirely outside the image there are no pixels, which gives no range rather than a range of
    // zeros.
    EXPECT_EQ(ValuesIn(view, QRect(at(-5, -5), at(-2, -2))), std::nullopt);
}

// A drop on the area that already shows the series changes nothing, not even the image. On another
// area it moves the series there and opens it at the dragged image.
TEST_F(Stacks, AreDroppedOnAreas)
{
    const auto series = Show(0, kAxial, kZ, 5);
    Area(0).ShowView(2);
    const auto dragged = MakeSeriesDrag(*series->Get(4));
    EXPECT_TRUE(CanBeDropped(*dragged));
    DropOn(Area(0), *dragged);
    EXPECT_EQ(Place(0), 2) << "it is shown there already";
    DropOn(Area(1), *dragged);
    EXPECT_EQ(Place(1), 4);
    // The series is moved and not shown twice, so its former area is empty.
    EXPECT_TRUE(Area(0).IsEmpty());
    EXPECT_FALSE(CanBeDropped(QMimeData()));
}

TEST_F(Stacks, AreDecodedAhead)
{
    const auto prefetch = std::make_shared<TPrefetch>();
    Show(0, kAxial, kZ, 100);
    Show(1, kAxial, kZ, 1, 10);
    const auto isDecoded = [&](int area, int image) {
        const StackImage wanted = TStack(Area(area)).GetImage(image);
        return wanted.item->GetImageBuffer(wanted.frame) != nullptr;
    };
    // Around image 30 the images from 25 to 70 are decoded, five back and forty ahead. Both
    // neighbours, 24 and 71, must stay untouched.
    Area(0).ShowView(30);
    prefetch->FetchAround(Area(0));
    // Asking for a second area mustn't drop what was asked for the first: the wait below needs
    // images of both.
    prefetch->FetchAround(Area(1));
    EXPECT_TRUE(WaitFor([&] { return isDecoded(0, 70) && isDecoded(0, 25) && isDecoded(1, 9); }));
    EXPECT_FALSE(isDecoded(0, 24));
    EXPECT_FALSE(isDecoded(0, 71));
    prefetch->Finalize();
}

// Together the stacks hold 150 slices but the limit has room for about 60, so older images must be
// given up for those around the visible one.
TEST_F(Stacks, LargerThanTheMemoryAreSeenWhole)
{
    constexpr int kSlice = 2 * 20 * 40; // bytes
    window->GetWidget()->hide();        // painted pictures are larger than these
    const std::int64_t before = TPixelBlock::TotalBytes();
    Show(0, kAxial, kZ, 100);
    Show(1, kAxial, kZ, 50);
    const auto imageAt = [&](int area, int index) { return TStack(Area(area)).GetImage(index).item; };
    // Fills 50 of the 60 places beforehand, so that area 0 can go on only if images of area 1 are
    // released.
    for (int i = 0; i < 50; ++i)
        imageAt(1, i)->LoadBuffer(0);
    // The limit counts from what was in use before the test: 60 slices of 1600 bytes are 96,000
    // bytes more.
    const auto prefetch = std::make_shared<TPrefetch>(before + 60 * kSlice);
    prefetch->FetchAround(Area(1));
    const auto isSeen = [&](int place) {
        Area(0).ShowView(place);
        prefetch->FetchAround(Area(0));
        // Not only the visible image but also one a little ahead must be there; the last place,
        // 90, asks for 94, still within the stack.
        const int next = place + 4;
        return WaitFor(
            [&] { return imageAt(0, place)->GetImageBuffer(0) && imageAt(0, next)->GetImageBuffer(0); });
    };
    for (const int place : {0, 30, 60, 90})
        EXPECT_TRUE(isSeen(place)) << place;
    // Bytes that the allocator reports as cached are taken off, so that only what is still held
    // counts.
    const std::int64_t held = TPixelBlock::TotalBytes() - FindService<IBufferAllocator>()->GetBytesCached();
    // Leaves a margin of 15 slices over the limit, yet stays far below the 150 of both stacks.
    EXPECT_LT((held - before) / kSlice, 75);
    // Going back to the start shows that an image can be decoded again after the memory was needed
    // elsewhere.
    Area(0).ShowView(0);
    prefetch->FetchAround(Area(0));
    EXPECT_TRUE(WaitFor([&] { return imageAt(0, 0)->GetImageBuffer(0) != nullptr; }));
    prefetch->Finalize();
}

// A press is held back until it is clear what it means. A short one without much movement becomes
// a click; a drag or a long hold hands the press on to the tool.
TEST(RightButton, IsAMenuAndATool)
{
    int presses = 0;
    int clicks = 0;
    TRightButton button([&](const MouseInput&) { ++presses; }, [&](const MouseInput&) { ++clicks; });
    MouseInput input{{10, 10}, Qt::RightButton, Qt::RightButton, {}};

    EXPECT_TRUE(button.TakesPress(input));
    // Six pixels across and four down are still a click, while the twelve across further below are
    // a drag.
    input.position = {16, 14};
    button.Move(input);
    EXPECT_TRUE(button.TakesRelease(input));
    EXPECT_EQ(std::pair(presses, clicks), std::pair(0, 1)) << "a click of a quick hand";

    EXPECT_TRUE(button.TakesPress(input));
    input.position = {28, 14};
    button.Move(input);
    // The button passed the press on during the move, so it doesn't take the release, which is
    // then left to the tool.
    EXPECT_FALSE(button.TakesRelease(input));
    EXPECT_EQ(std::pair(presses, clicks), std::pair(1, 1)) << "a drag";

    EXPECT_TRUE(button.TakesPress(input));
    // Without any movement the press is handed on after a while, which raises the count to 2.
    EXPECT_TRUE(WaitFor([&] { return presses == 2; })) << "held";
    EXPECT_FALSE(button.TakesRelease(input));

    // With the control key there is nothing to decide, so the button leaves the press alone.
    input.modifiers = Qt::ControlModifier;
    EXPECT_FALSE(button.TakesPress(input)) << "a tool at once";
}
