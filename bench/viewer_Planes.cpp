// A long CT series as a volume, and a drag of its planes.
#include "RunningViews.h"
#include "data/container/SeriesConnection.h"
#include "foundation/services/PluginServices.h"
#include "frame/gui/GUIManager.h"
#include "support/TestSlice.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/mpr/MPRInstance.h"
#include "viewer/mpr/MPROverlayFilter.h"
#include "viewer/mpr/VolumeBuilder.h"
#include "viewer/views/FilterThread.h"
#include "viewer/window/ViewerWindows.h"

namespace {

// Times the building of a volume from 500 synthetic slices, and a drag through the three planes
// cut from such a volume. Series() makes the slices once and both benchmarks share them, calling
// it before their loops so that the making isn't timed. DragCrossing gets its window from the
// IViewerWindows service that main registers.
constexpr int kSlices = 500;
constexpr int kSide = 512;

SliceStack MakeLongSeries()
{
    SliceStack stack;
    for (int i = 0; i < kSlices; ++i) {
        auto image = std::make_shared<TestSlice>(kSide, 0.7, i * 0.8);
        image->onLoadFrame = [i](int, PixelBlockPtr& pixels) {
            pixels = std::make_shared<TPixelBlock>(std::size_t{2} * kSide * kSide);
            // The slice number seeds the noise, so the slices differ but are the same in every
            // run. The shift leaves the upper ten bits, 0 to 1023, which puts the pixels between
            // 1000 and 2023.
            unsigned noise = i;
            for (std::uint16_t& pixel : pixels->Words()) {
                noise = noise * 1664525 + 1013904223;
                pixel = static_cast<std::uint16_t>(1000 + (noise >> 22));
            }
            return TAcquisitionStatus::acqLoaded;
        };
        image->LoadBuffer(0);
        stack.push_back({image, i * 0.8});
    }
    return stack;
}

const SliceStack& Series()
{
    // Kept until the program ends: 500 slices of 2 * 512 * 512 bytes take about 262 MB.
    static const SliceStack series = MakeLongSeries();
    return series;
}

std::shared_ptr<const Volume> Build(int sliceCount)
{
    // The range stays at slices 0 to 499 while the count varies. With 500 the step is one slice;
    // with 499 it is 499/498 of a slice, so the planes between the ends fall between slices.
    return BuildVolume(Series(), *Series()[0].image, {0, kSlices - 1, sliceCount}, [](double) {}, {});
}

// From decoded slices: as they are, and interpolated.
void BuildLongVolume(benchmark::State& state)
{
    // Makes the slices before the bytes are read, or the first run would count them as part of the
    // volume.
    Series();
    const std::int64_t before = TPixelBlock::TotalBytes();
    for (auto _ : state) {
        const auto volume = Build(static_cast<int>(state.range(0)));
        // Must be read while the volume is alive; it is released at the end of each pass.
        state.counters["MB"] = static_cast<double>(TPixelBlock::TotalBytes() - before) / 1e6;
    }
}
BENCHMARK(BuildLongVolume)->Arg(kSlices)->Arg(kSlices - 1)->UseRealTime()->Unit(benchmark::kMillisecond);

// The crossing moves on one plane, so that the other two are cut, rendered and painted.
void DragCrossing(benchmark::State& state)
{
    IViewerWindow& window = FindService<IViewerWindows>()->CreateViewerWindow();
    window.GetSeriesGrid().SetLayout(1, 1);
    window.GetWidget()->resize(1290, 900);
    window.GetWidget()->show();
    auto& area = dynamic_cast<TSeriesArea&>(*window.GetSeriesGrid().GetSeriesArea(0));
    const auto source = CreateViewItem(Series()[0].image);
    const auto planes = std::make_shared<TMPRInstance>(Build(kSlices), *source, Vector3());
    area.ShowPictures(planes, {2, 2});
    // Lets the pending layout and painting happen first, since the tile's size is read next and
    // the start of the drag depends on it.
    QCoreApplication::processEvents();
    const QSize tile = area.GetViewPort(0)->GetClientSize();
    state.counters["Width"] = tile.width();
    state.counters["Height"] = tile.height();

    const QPoint middle = QRect(QPoint(), tile).center();
    // An error set before the loop keeps the loop from being entered, while the window is still
    // closed below.
    if (!planes->BeginDrag(*planes->GetViews()[0], middle))
        state.SkipWithError("there is no crossing");
    int step = 0;
    for (auto _ : state) {
        ++step;
        // 50 and 37 have no common factor, so the offsets repeat only after 1850 steps, and no
        // step stays where the one before it was.
        planes->Drag(middle + QPoint(step % 50, step % 37));
        QCoreApplication::processEvents();
        if (!planes->GetViews()[1]->IsUpToDate() || !planes->GetViews()[2]->IsUpToDate())
            state.SkipWithError("a plane wasn't painted");
    }
    window.Close();
    // Deferred deletions aren't carried out by processEvents here, so they are sent by hand.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}
BENCHMARK(DragCrossing)->UseRealTime()->Unit(benchmark::kMillisecond);

}

int main(int argc, char* argv[])
{
    return MeasureViews(argc, argv, [](TPluginServices& services) {
        services.Register<IFilter>(std::make_shared<TMPROverlayFilter>());
        services.Register(std::make_shared<TFilterThreadV2>());
        services.Register<IGUIManager>(std::make_shared<TGUIManager>());
        services.Register<IViewerWindows>(std::make_shared<TViewerWindows>());
    });
}
