// What the moves of a drag cost in a long series, without the rendering that follows them.

#include "RunningWorkstation.h"
#include "data/container/PatientTree.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "support/TestImageItem.h"

#include <QApplication>
#include <QMouseEvent>
#include <QWidget>

namespace {

// Times the handling of mouse moves in a series of 5000 tiny images. ShowSeries fills the first
// area and makes its view port the active one, through which Send and HasReachedAll then find
// their target. FirstMove times the move that begins a drag, LaterMove the moves of a drag already
// under way. Both serve the event queue while the clock is paused, which leaves the posted
// painting out.
constexpr int kSlices = 5000;

void ShowSeries()
{
    const auto container = RequireService<IDataContainer2>("IDataContainer2");
    const auto series = container->GetOrAddSeries(TDicomIdfrs::CreateForSeries("P", "P", "1", "1.1"));
    for (int i = 0; i < kSlices; ++i) {
        const QString uid = QStringLiteral("1.1.%1").arg(i);
        const auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = 16,
            .columns = 16,
            .bitsAllocated = 16,
            .bitsStored = 12,
            .highBit = 11,
            .photometricInterpretation = "MONOCHROME2"});
        image->modality = "CT";
        image->instanceNumber = i;
        image->identity = {"P", "P", "1", "1.1", uid};
        image->onLoadFrame = [](int, PixelBlockPtr& pixels) {
            pixels = std::make_shared<TPixelBlock>(16 * 16 * 2);
            std::ranges::fill(pixels->Bytes(), 5);
            // One differing byte keeps the image from being uniform: on a little endian machine
            // the first pixel is 1280 and the others are 1285.
            pixels->Bytes()[0] = 0;
            return TAcquisitionStatus::acqLoaded;
        };
        // The keys repeat the patient, study and series given to GetOrAddSeries; the uid alone
        // tells the instances apart.
        series->Add(std::make_shared<TInstance>(
            KeysOf(TDicomIdfrs::CreateForInstance("P", "P", "1", "1.1", uid)), image));
    }
    series->Connect(GetViewerWindows()->GetWindow(0)->GetSeriesGrid().GetSeriesArea(0));
    // Needs the connection made in the line before, as the view port is reached through it.
    GetGUIManager()->SetActiveViewPort(series->GetConnection()->GetSeriesArea()->GetViewPort(0));
    QApplication::processEvents();
}

void Send(QEvent::Type type, Qt::MouseButton button, QPoint position)
{
    QWidget& tile = *GetGUIManager()->GetActiveViewPort()->GetWidget();
    const bool isDown = type != QEvent::MouseButtonRelease;
    // Follows Qt's rule for mouse events: a move has no button of its own but lists the held one,
    // and a release names its button but no longer lists it.
    QMouseEvent event(type, position, tile.mapToGlobal(position),
        type == QEvent::MouseMove ? Qt::NoButton : button, isDown ? button : Qt::NoButton, {});
    // sendEvent returns after the handlers have run, so their cost falls inside the timed stretch,
    // while repaints they post do not.
    QApplication::sendEvent(&tile, &event);
}

bool HasReachedAll(Qt::MouseButton button)
{
    // Panning changes the transformation and the other button the window and level, so the button
    // decides which setting is compared.
    const auto filter = button == Qt::LeftButton ? filterid::Transformation : filterid::WindowLevel;
    const auto views = GetGUIManager()->GetActiveSeriesArea()->GetViews();
    // A move that left later slices for another time would look fast. The last view must therefore
    // have the same setting as the first, and all slices must be there.
    return views.size() == kSlices
        && views.front()->FindFilterSetting(filter) == views.back()->FindFilterSetting(filter);
}

void FirstMove(benchmark::State& state, Qt::MouseButton button)
{
    for (auto _ : state) {
        state.PauseTiming();
        Send(QEvent::MouseButtonPress, button, {50, 50});
        state.ResumeTiming();
        Send(QEvent::MouseMove, button, {60, 60});
        state.PauseTiming();
        Send(QEvent::MouseButtonRelease, button, {60, 60});
        // Serves what the drag has posted now, so that it doesn't run into the next pass.
        QApplication::processEvents();
        if (!HasReachedAll(button))
            state.SkipWithError("the drag didn't reach the last slice");
        state.ResumeTiming();
    }
}

void LaterMove(benchmark::State& state, Qt::MouseButton button)
{
    Send(QEvent::MouseButtonPress, button, {50, 50});
    // Takes the cost of the first move out of the loop.
    Send(QEvent::MouseMove, button, {60, 60});
    for (int i = 0; auto _ : state) {
        // x runs from 61 to 99, then 60, and again from 61, so each move differs from the one
        // before it.
        Send(QEvent::MouseMove, button, {60 + ++i % 40, 60});
        state.PauseTiming();
        QApplication::processEvents();
        state.ResumeTiming();
    }
    Send(QEvent::MouseButtonRelease, button, {60, 60});
}

// Each use registers two benchmarks. The last line has no semicolon, since the use supplies it.
#define BENCHMARK_DRAG(what)                                                                                 \
    BENCHMARK_CAPTURE(what, Pan, Qt::LeftButton)->UseRealTime()->Unit(benchmark::kMillisecond);              \
    BENCHMARK_CAPTURE(what, WindowAndLevel, Qt::MiddleButton)->UseRealTime()->Unit(benchmark::kMillisecond)

BENCHMARK_DRAG(FirstMove);
BENCHMARK_DRAG(LaterMove);

}

int main(int argc, char* argv[])
{
    return MeasureInWorkstation(argc, argv, ShowSeries);
}
