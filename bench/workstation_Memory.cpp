// What the program holds while long series are paged through, and once they are closed.

#include "CtSlices.h"
#include "RunningWorkstation.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/SystemMemory.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/stack/Stack.h"
#include "viewer/studies/CloseStudies.h"

#include <QApplication>
#include <QDeadlineTimer>

#include <set>

namespace {

// Measures memory rather than speed: files are loaded, each slice is shown once, and all patients
// are closed again. The process's own use is read before loading, after each slice and after
// closing, which gives the peak and what remains. Loading and cleaning up depend on the event
// loop, so ServeEvents keeps it running during both waits.
constexpr int kSlicesOfEach = 1500;

void ServeEvents(int milliseconds)
{
    for (const QDeadlineTimer end(milliseconds); !end.hasExpired();)
        QApplication::processEvents(QEventLoop::AllEvents, 5);
}

std::set<std::shared_ptr<TSeries>> LoadedSeries()
{
    std::set<std::shared_ptr<TSeries>> series;
    // Gathers the series from their instances; the set drops the repeats. It is sorted by address,
    // so the order of the series may change from run to run.
    for (const auto& image : GetDataContainer2().SelectInstances([](const TInstance&) { return true; }))
        series.insert(image->GetSeries());
    return series;
}

void PageThroughAndClose(benchmark::State& state)
{
    const QTemporaryDir folder;
    const QStringList files = WriteSlices(folder.path(), kSlicesOfEach);
    GetViewerWindows()->GetWindow(0)->GetWidget()->resize(1920, 1200);
    // Taken after the files are written and the window is resized, so neither counts as left over.
    const std::int64_t before = ReadSystemMemory().ownUse;
    std::int64_t most = 0;
    std::int64_t mostPixels = 0;
    for (auto _ : state) {
        const auto action = TLoadAction::CreateForFiles(files);
        for (const QString& file : files)
            GetDataContainer2().GetDataLoader().Load({.fileName = file, .action = action, .loaded = true});
        // The slices are paged through only when the whole action is done, or some series could be
        // incomplete.
        while (action->IsPending())
            ServeEvents(10);
        int shown = 0;
        auto& area =
            dynamic_cast<TSeriesArea&>(*GetViewerWindows()->GetWindow(0)->GetSeriesGrid().GetSeriesArea(0));
        // The set is a temporary of this loop. Its shared pointers are gone before the patients
        // are closed and so don't keep the series alive.
        for (const auto& series : LoadedSeries()) {
            series->Connect(&area);
            for (int slice = 0; slice < TStack(area).GetCount(); ++slice, ++shown) {
                TStack(area).GoTo(slice);
                QApplication::processEvents();
                most = std::max(most, ReadSystemMemory().ownUse);
                mostPixels = std::max(mostPixels, TPixelBlock::TotalBytes());
            }
        }
        // Slices that were skipped would make the peak look too small.
        if (shown != files.size())
            state.SkipWithError("not all slices were shown");
        CloseAllPatients(nullptr);
        ServeEvents(2000); // what is closed goes in the background
    }
    state.counters["MostMB"] = static_cast<double>(most >> 20);
    // The shift turns bytes into units of 2^20. The result is negative if the program holds less
    // than before loading.
    state.counters["LeftMB"] = static_cast<double>((ReadSystemMemory().ownUse - before) >> 20);
    state.counters["MostPixelsMB"] = static_cast<double>(mostPixels >> 20);
}
BENCHMARK(PageThroughAndClose)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

}

int main(int argc, char* argv[])
{
    return MeasureInWorkstation(argc, argv);
}
