// A series area that shows its series as three planes.
#include "data/buffers/BufferAllocator.h"
#include "data/container/PatientTree.h"
#include "filters/interaction/FilterAdapter.h"
#include "filters/transform/TransformTool.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "frame/gui/GUIManager.h"
#include "interfaces/MadePicture.h"
#include "support/StandardFilters.h"
#include "support/TestSlice.h"
#include "support/WaitFor.h"
#include "viewer/exchange/MakePicture.h"
#include "viewer/grid/PixelValue.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/mpr/MPRInstance.h"
#include "viewer/mpr/MPROverlayFilter.h"
#include "viewer/mpr/MPRProgressForm.h"
#include "viewer/mpr/VolumeBuilder.h"
#include "viewer/stack/ViewKeys.h"
#include "viewer/views/DicomViewFactory.h"
#include "viewer/views/FilterThread.h"
#include "viewer/window/ViewerWindows.h"

#include <QApplication>
#include <QMessageBox>
#include <QMouseEvent>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>

namespace {

// The slices lie at heights 0 to 29, so the middle one is (30 - 1) / 2 = 14 in whole numbers, and
// the highest value, 2900, fits into 16 bits.
constexpr int kSlices = 30;
constexpr int kSide = 64;

// Slice n lies n millimetres above the first one and has the value 100 n everywhere.
std::shared_ptr<TestImageItem> MakeSlice(int number)
{
    auto image = std::make_shared<TestSlice>(kSide, 1, number);
    image->instanceNumber = number;
    // The number is captured by value because the handler runs after this function has returned. A
    // frame takes 64 * 64 * 2 = 8192 bytes, two for each pixel.
    image->onLoadFrame = [number](int, PixelBlockPtr& pixels) {
        pixels = std::make_shared<TPixelBlock>(kSide * kSide * 2);
        std::ranges::fill(pixels->Words(), static_cast<std::uint16_t>(100 * number));
        return TAcquisitionStatus::acqLoaded;
    };
    return image;
}

// Sets up a viewer window with one area that shows thirty slices, and sends it mouse and wheel
// events as a user would. The helpers read a tile's state by its number, so they need a tile that
// already shows something.
class Reconstruction : public testing::Test
{
protected:
    Reconstruction()
    {
        TPluginServices& services = TPluginServices::Instance();
        services.Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
        RegisterStandardFilters(services);
        services.Register<IFilter>(std::make_shared<TMPROverlayFilter>());
        services.Register<IFilter>(std::make_shared<TFilter>(
            filterid::Measurements, filtercategory::Overlays, QStringLiteral("Measurements")));
        services.Register(std::make_shared<TFilterThreadV2>());
        services.Register<IViewFactory>(std::make_shared<TDicomViewFactory>());
        services.Register<IGUIManager>(gui);
        services.Register(std::make_shared<TFilterAdapter>());
        const auto manager = std::make_shared<TPluginManager>();
        manager->AddMouseTools({
            {mousetool::Pan, text::None, std::make_shared<TTransformTool>(TTransformTool::Pan)},
            {mousetool::Zoom, text::None, std::make_shared<TTransformTool>(TTransformTool::Zoom)},
        });
        services.Register(manager);
        services.Register<IViewerWindows>(windows);
        services.InitializeAll();
        window = &windows->CreateViewerWindow();
        window->GetSeriesGrid().SetLayout(1, 1);
        window->GetWidget()->resize(1000, 900);
        window->GetWidget()->show();
        area = dynamic_cast<TSeriesGrid&>(window->GetSeriesGrid()).GetAreas()[0];
        for (int i = 0; i < kSlices; ++i)
            series->Add(std::make_shared<TInstance>(NodeKeys{.instance = 100 + i}, MakeSlice(i)));
        series->Connect(area);
        QCoreApplication::processEvents();
    }
    ~Reconstruction() override
    {
        while (windows->GetCount() > 0)
            windows->GetWindow(0)->Close();
        // Without a running event loop processEvents leaves deferred deletions waiting. Sending
        // them here removes closed widgets while the services are still registered.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        TPluginServices::Instance().Shutdown();
    }

    // Gives the volume, which nobody else holds. It can be stretched.
    std::weak_ptr<const Volume> ShowPlanes(const Vector3& order = {0, 0, 1}, double sliceDistance = 1)
    {
        SliceStack stack;
        for (const auto& instance : series->GetReadAccess())
            stack.push_back({Supports<IImageItem>(instance->GetDataItem()), double(stack.size())});
        auto volume = std::make_shared<Volume>(
            *BuildVolume(stack, *stack[0].image, {0, kSlices - 1, kSlices}, [](double) {}, {}));
        // Stretches the step between slices, not the pixels: with a distance of 5 the 29 steps
        // span 145 mm instead of 29.
        volume->sliceStep = volume->sliceStep * sliceDistance;
        // Taken before the volume is moved away, since the pointer is empty afterwards. It lets a
        // test see whether the area has let go of the volume.
        const std::weak_ptr<const Volume> watched = volume;
        const auto source = area->GetViewPort(0)->GetViewItem();
        area->ShowPictures(std::make_shared<TMPRInstance>(std::move(volume), *source, order), {2, 2});
        Render();
        return watched;
    }

    // Works off the waiting events, then has grab paint the window at once. The grabbed picture is
    // thrown away; the painting is what brings the tiles up to date.
    void Render()
    {
        QCoreApplication::processEvents();
        window->GetWidget()->grab();
    }
    std::shared_ptr<IViewItem> View(int tile) const { return area->GetViewPort(tile)->GetViewItem(); }
    QPoint Middle(int tile) const
    {
        return QRect(QPoint(), area->GetViewPort(tile)->GetClientSize()).center();
    }
    ImagePlane PlaneOf(int tile) const { return *View(tile)->GetImageItem()->GetImagePlane(0); }
    // As long as the volume isn't stretched, this equals the slice number, and 100 times it is the
    // pixel value in tile 0.
    double Height() const { return PlaneOf(0).position.z; }
    TransformationValues Transform(int tile) const
    {
        const auto setting = View(tile)->FindFilterSetting(filterid::Transformation);
        return dynamic_cast<TLTransformationFS&>(*setting).GetValues();
    }

    // Sends the events straight to the tile's widget, so they have been handled when this returns.
    // The move without a button comes first, so that the tile can find what lies under the pointer
    // before the press. The way is then gone in two steps: from (0, 0) to (0, 60) by way of (0,
    // 30).
    void Drag(int tile, QPoint from, QPoint to, Qt::MouseButton button = Qt::LeftButton)
    {
        QWidget* target = area->GetViewPort(tile)->GetWidget();
        const auto send = [&](QEvent::Type type, QPointF place, Qt::MouseButton changed,
                              Qt::MouseButtons held) {
            QMouseEvent event(type, place, target->mapToGlobal(place), changed, held, Qt::NoModifier);
            QApplication::sendEvent(target, &event);
        };
        send(QEvent::MouseMove, from, Qt::NoButton, Qt::NoButton);
        send(QEvent::MouseButtonPress, from, button, button);
        send(QEvent::MouseMove, (from + to) / 2, Qt::NoButton, button);
        send(QEvent::MouseMove, to, Qt::NoButton, button);
        send(QEvent::MouseButtonRelease, to, button, Qt::NoButton);
        Render();
    }
    // An angle of 120 is one notch of a common wheel. A negative one leads to the next slice in
    // the order that was given to ShowPlanes.
    void Wheel(int tile, int delta)
    {
        QWidget* target = area->GetViewPort(tile)->GetWidget();
        QWheelEvent event({5, 5}, target->mapToGlobal(QPointF(5, 5)), {}, {0, delta}, Qt::NoButton,
            Qt::NoModifier, Qt::NoScrollPhase, false);
        QApplication::sendEvent(target, &event);
        Render();
    }

    std::shared_ptr<TGUIManager> gui = std::make_shared<TGUIManager>();
    std::shared_ptr<TViewerWindows> windows = std::make_shared<TViewerWindows>();
    IViewerWindow* window = nullptr;
    TSeriesArea* area = nullptr;
    std::shared_ptr<TSeries> series = std::make_shared<TSeries>(NodeKeys{.series = 3});
};

}

// Follows the height through wheel and drag: 14, 15, 29, 28 and about 18. The pixel values confirm
// the first two, so the picture itself has moved and not just its plane.
TEST_F(Reconstruction, IsMovedByWheelAndMouse)
{
    ShowPlanes();
    EXPECT_NEAR(Height(), 14, 1e-6);
    EXPECT_EQ(PixelValueAt(*View(0), Middle(0)), 1400);
    const QSize tile = area->GetViewPort(0)->GetClientSize();
    // The three tiles have about the same scale, set by the face of 64 by 64 mm. A tile of 480 by
    // 448 gives 448 / 64 = 7, even for the upright planes, which are lower.
    for (const int plane : {0, 1, 2})
        EXPECT_NEAR(View(plane)->GetTransformInfo()->GetScale(),
            double(std::min(tile.width(), tile.height())) / kSide, 0.05)
            << "the largest face fills its tile";

    Wheel(0, -120);
    EXPECT_NEAR(Height(), 15, 1e-6);
    EXPECT_EQ(PixelValueAt(*View(0), Middle(0)), 1500);
    for (int i = 0; i < kSlices; ++i)
        Wheel(0, -120);
    EXPECT_NEAR(Height(), kSlices - 1, 1e-6) << "the last slice can be seen";
    Wheel(0, 120);
    EXPECT_NEAR(Height(), kSlices - 2, 1e-6);

    // The crossing on the view from the left goes towards the feet, and the view from the feet follows.
    const double scale = View(1)->GetTransformInfo()->GetScale();
    // Goes from millimetres to the pixels of plane 1 and from there to its tile. 31 is near the
    // middle of 64 pixels, and the height is that of plane 0, so the drag begins where the planes
    // cross.
    const QPointF crossing =
        View(1)->GetTransformInfo()->ImageToScreen(PlaneOf(1).ToImage({31, 31, Height()}));
    const ImagePlane own = PlaneOf(1);
    // Ten millimetres in screen pixels, so the height goes from 28 to about 18. Both ends are
    // rounded to whole pixels, hence the tolerance of 1.
    Drag(1, crossing.toPoint(), crossing.toPoint() + QPoint(0, qRound(10 * scale)));
    EXPECT_NEAR(Height(), 18, 1);
    EXPECT_EQ(PlaneOf(1).position, own.position) << "its own picture stands still";

    ShowPlanes({0, 0, -1});
    Wheel(0, -120);
    EXPECT_NEAR(Height(), 13, 1e-6) << "as through the series";
}

// The name has to change both in the item and in its dataset while the planes stay where they are:
// the height is still the 15 to which the wheel went, not the 14 of a fresh start.
TEST_F(Reconstruction, NamesThePatientToWhomItsSeriesBelongsNow)
{
    ShowPlanes();
    Wheel(0, -120);
    const auto corrected = MakeSlice(0);
    corrected->identity.patientName = "Roe^Rita";
    TDataset header;
    header.SetString(tag::PatientName, "Roe^Rita");
    corrected->dataset = &header;
    Supports<IMadePicture>(View(0)->GetDataItem())->TakeNames(*corrected);
    EXPECT_EQ(View(0)->GetDataItem()->GetPatientName(), "Roe^Rita");
    EXPECT_EQ(DatasetOf(View(0)->GetDataItem().get())->GetString(tag::PatientName), "Roe^Rita");
    EXPECT_NEAR(Height(), 15, 1e-6);
}

TEST_F(Reconstruction, TellsOnceThatImagesHaveComeSince)
{
    ShowPlanes();
    const TMessageAnswers user;
    // Slices 31 and 32 lie above the volume, and their keys 131 and 132 are new to the series. Two
    // arrivals must lead to one message, not to one each.
    for (const int late : {1, 2})
        series->Add(std::make_shared<TInstance>(
            NodeKeys{.instance = 100 + kSlices + late}, MakeSlice(kSlices + late)));
    Render();
    EXPECT_EQ(user.Texts().size(), 1);
}

TEST_F(Reconstruction, SharesZoomAndWindowButNotThePan)
{
    ShowPlanes();
    const QPoint aside = Middle(0) + QPoint(35, 25); // on no handle
    Drag(0, aside, aside - QPoint(0, 60), Qt::RightButton);
    EXPECT_GT(Transform(0).zoomFactor, 1.1);
    for (const int tile : {1, 2})
        EXPECT_EQ(Transform(tile).zoomFactor, Transform(0).zoomFactor);

    const QPointF others = Transform(1).centre;
    const QPointF own = Transform(0).centre;
    Drag(0, aside, aside + QPoint(30, 0));
    EXPECT_NE(Transform(0).centre, own);
    EXPECT_EQ(Transform(1).centre, others);

    const auto window = [&](int tile) {
        return std::dynamic_pointer_cast<TWindowLevelFS>(
            View(tile)->FindFilterSetting(filterid::WindowLevel));
    };
    EXPECT_EQ(window(2)->GetValues().window, 3000) << "that of the series";
    // Changed through tile 2 and read through tile 0, so the planes share their window. The reset
    // has to find 3000 again, not the 450 that was set last.
    EditValues(*window(2), nullptr, [](WindowLevelValues& values) { values.window = 450; });
    EXPECT_EQ(window(0)->GetValues().window, 450);
    GetWindowLevelFilter()->ResetWindow(*View(0));
    Render();
    EXPECT_EQ(window(0)->GetValues().window, 3000) << "as the series was stored";
}

// A high volume in upright tiles.
TEST_F(Reconstruction, FitsPlanesHoweverTheyAreTurned)
{
    // Makes the tiles higher than wide. The upright planes, about 145 mm high, suit them until one
    // is turned and its long side lies across the narrow tile.
    window->GetWidget()->resize(600, 900);
    ShowPlanes({0, 0, 1}, 5);
    const QKeyEvent topLeft(QEvent::KeyPress, Qt::Key_7, Qt::ControlModifier | Qt::KeypadModifier);
    EXPECT_TRUE(ChangeViewByKey(*area->GetViewPort(0), topLeft));
    Render();
    EXPECT_EQ(PixelValueAt(*View(0), Middle(0)), 1400) << "a ninth of what is seen, not of the margins";
    GetLTransformFilter()->ResetTransform(*View(0));

    GetLTransformFilter()->RotateLeft(*View(2));
    const auto scale = [&](int tile) { return View(tile)->GetTransformInfo()->GetScale(); };
    // The turn need not take effect at once, so each try paints again until tile 2 has swapped its
    // axes and tile 1 has the same scale.
    EXPECT_TRUE(WaitFor([&] {
        Render();
        return View(2)->GetTransformInfo()->GetOrientation().SwapsAxes() && scale(1) == scale(2);
    })) << scale(1)
        << " and " << scale(2);
    const QRectF tile(QPointF(), area->GetViewPort(2)->GetClientSize());
    for (const double height : {0.0, 5.0 * (kSlices - 2)}) {
        const QPointF end = PlaneOf(2).ToImage({31, 31, height});
        EXPECT_TRUE(tile.contains(View(2)->GetTransformInfo()->ImageToScreen(end))) << height;
    }
    // Turned, the long side is the width: 30 * 5 + 1 by 64 + 1 pixels.
    EXPECT_EQ(GetPictureSize(*View(2)), QSize(151, 65)) << "exported without margins";
}

// They measure what was seen when they were placed.
TEST_F(Reconstruction, GivesUpTheMeasurementsOfPlanesThatMove)
{
    ShowPlanes();
    const auto measured = [&](int tile) { return View(tile)->FindFilterSetting(filterid::Measurements); };
    // Holding the old settings keeps their addresses in use, so a new setting can't be mistaken
    // for an old one when pointers are compared. The wheel moves plane 0 alone, so plane 1 must
    // keep its setting.
    const auto axial = measured(0);
    const auto sagittal = measured(1);
    ASSERT_TRUE(axial && sagittal);
    Wheel(0, -120);
    EXPECT_NE(measured(0), axial);
    EXPECT_EQ(measured(1), sagittal);
}

TEST_F(Reconstruction, LeavesTheAreaAsItWas)
{
    area->SetLayout(2, 1);
    area->ShowView(21);
    const int position = area->GetPosition();
    const int active = gui->GetActiveViewPort()->GetIndex();
    const auto shown = View(0);
    const auto volume = ShowPlanes();
    EXPECT_EQ(area->GetTiles(), QSize(2, 2));
    // Scrolling in a plane must not move the series behind it, whose position is compared below.
    Wheel(2, -120);

    area->ShowPictures(nullptr);
    EXPECT_EQ(area->GetTiles(), QSize(2, 1));
    EXPECT_EQ(area->GetPosition(), position);
    EXPECT_EQ(View(0), shown);
    EXPECT_EQ(gui->GetActiveViewPort()->GetIndex(), active);
    QCoreApplication::processEvents();
    EXPECT_TRUE(volume.expired());
}

TEST_F(Reconstruction, GrowsWhileTheUserWorksOn)
{
    SliceStack stack;
    for (const auto& instance : series->GetReadAccess()) {
        const auto image = std::dynamic_pointer_cast<TestImageItem>(instance->GetDataItem());
        image->AdoptBuffer(0);
        // The old handler is copied into the new one before it is replaced, so a slice is filled
        // as before, only 20 ms later. This leaves time to cancel or cover the form while it
        // works.
        image->onLoadFrame = [decode = image->onLoadFrame](int frame, PixelBlockPtr& pixels) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            return decode(frame, pixels);
        };
        stack.push_back({image, double(stack.size())});
    }
    std::shared_ptr<const Volume> built;
    // Opens the form without blocking and presses its first button. The third value tells whether
    // the volume is still wanted, the fourth receives it. The form goes away by itself in the end,
    // which the QPointer shows by becoming null.
    const auto open = [&] {
        auto* form = new TfrmMPRProgress(
            {stack, stack[0].image, [] { return true; }, [&](const auto& volume) { built = volume; }},
            window->GetWidget());
        form->open();
        form->findChildren<QPushButton*>().front()->click(); // all of it
        return QPointer(form);
    };

    const auto cancelled = open();
    // Cancels once the bar has moved, so in the middle of the work. The events are worked off
    // again after the form has gone, so that a late volume would show up in built.
    ASSERT_TRUE(WaitFor([&] { return cancelled->findChild<QProgressBar*>()->value() > 0; }));
    cancelled->reject();
    ASSERT_TRUE(WaitFor([&] { return !cancelled; }));
    QCoreApplication::processEvents();
    EXPECT_FALSE(built);

    const auto other = std::make_shared<TSeries>(NodeKeys{.series = 4});
    // No button is pressed, so this form is still waiting for a choice. Connecting another series
    // makes its condition false, and it has to close by itself.
    auto* const chooses = new TfrmMPRProgress(
        {stack, stack[0].image, [this] { return area->GetConnection()->GetSeries() == series; }, {}},
        window->GetWidget());
    const QPointer left(chooses);
    left->open();
    other->Connect(area); // of the next patient
    ASSERT_TRUE(WaitFor([&] { return !left; }));
    series->Connect(area);

    const auto finished = open();
    ASSERT_TRUE(WaitFor([&] { return built != nullptr; }));
    EXPECT_EQ(built->GetSliceCount(), kSlices);
    ASSERT_TRUE(WaitFor([&] { return !finished; }));

    built.reset();
    const auto covered = open();
    {
        QMessageBox message(covered); // of somebody else
        QTimer watch;
        // Looks every 10 ms and accepts the message at the eleventh tick that finds the bar at
        // 100. A form that delivers too early has about 100 ms to do so and be caught.
        watch.callOnTimeout([&, ticks = 0]() mutable {
            if (covered->findChild<QProgressBar*>()->value() == 100 && ++ticks > 10)
                message.accept();
        });
        watch.start(10);
        message.exec();
        EXPECT_FALSE(built) << "the message had to be read first";
        // The message lives on the stack with the form as its parent. Qt deletes children with
        // their parent, so the form has to outlive it.
        ASSERT_TRUE(covered);
    }
    ASSERT_TRUE(WaitFor([&] { return built && !covered; }));
}

TEST_F(Reconstruction, EndsWithItsSeries)
{
    auto volume = ShowPlanes();
    const auto other = std::make_shared<TSeries>(NodeKeys{.series = 4});
    other->Add(std::make_shared<TInstance>(NodeKeys{.instance = 1}, MakeSlice(1)));
    other->Connect(area);
    QCoreApplication::processEvents();
    EXPECT_FALSE(area->GetPictures());
    EXPECT_TRUE(volume.expired());
    EXPECT_EQ(area->GetTiles(), QSize(1, 1));

    series->Connect(area);
    area->ShowView(20);
    ShowPlanes();
    // A layout chosen while the planes are shown is meant for the next series, so the 1 by 1 from
    // before must not return when they end.
    area->SetLayout(3, 1); // for what comes next
    other->Connect(area);
    EXPECT_EQ(area->GetTiles(), QSize(3, 1));

    area->SetLayout(1, 1);
    series->Connect(area);
    EXPECT_EQ(area->GetPosition(), 20) << "where it was left";
    volume = ShowPlanes();
    series->ClearAll();
    QCoreApplication::processEvents();
    EXPECT_FALSE(area->GetPictures());
    EXPECT_TRUE(volume.expired());
    EXPECT_FALSE(View(0));
}
