// Thumbnails of CT slices, and the picture index with thousands of them.

#include "CtSlices.h"
#include "RunningWorkstation.h"
#include "data/container/DataContainer.h"
#include "platform/SystemMemory.h"
#include "viewer/index/PicIndex.h"
#include "viewer/studies/SmallPicRenderer.h"

#include <QApplication>
#include <QScrollBar>

namespace {

// Times the drawing of thumbnails by themselves, and the scrolling of a TPicIndex that holds every
// slice twice. Slices() writes the files once for both benchmarks, and LoadItems makes new data
// items from them on each call. ScrollIndex paints while the clock runs and serves events while it
// is paused, which gives the thumbnails time to arrive.
std::vector<std::shared_ptr<IDataItem>> LoadItems(const QStringList& files)
{
    std::vector<std::shared_ptr<IDataItem>> items;
    for (const QString& file : files)
        items.push_back(GetDataContainer2().GetDataLoader().CreateDataItem(file));
    return items;
}

const QStringList& Slices()
{
    // The folder has to be made before the files, and as a static it stays until the program ends,
    // so items can still read from it.
    static const QTemporaryDir folder;
    static const QStringList files = WriteSlices(folder.path());
    return files;
}

void DrawThumbnails(benchmark::State& state)
{
    const auto items = LoadItems(Slices());
    for (auto _ : state)
        for (const auto& item : items)
            if (TryRenderSmallPic(item).isNull())
                return state.SkipWithError("no picture");
    state.SetItemsProcessed(state.iterations() * kSlices);
}
BENCHMARK(DrawThumbnails)->Unit(benchmark::kMillisecond)->UseRealTime();

// The whole index is scrolled through, a third of a page at a time; thumbnails come as they are ready.
void ScrollIndex(benchmark::State& state)
{
    const auto series =
        GetDataContainer2().GetOrAddSeries(TDicomIdfrs::CreateForSeries("P", "P", "1", "1.1"));
    int key = 0;
    for (int i = 0; i < 2; ++i)
        for (const auto& item : LoadItems(Slices()))
            series->Add(std::make_shared<TInstance>(NodeKeys{.instance = 1000000 + ++key}, item));
    // Read after the items are loaded, so the MB counter leaves them out and shows what the index
    // adds.
    const std::int64_t before = ReadSystemMemory().ownUse;

    TPicIndex index(nullptr);
    index.resize(170, 700);
    index.show();
    index.SetPatient(series->GetKeys().patient);
    index.SetLook(*series, {.isStack = false});
    QScrollBar& bar = *index.verticalScrollBar();
    double slowest = 0;
    std::int64_t most = 0;
    for (auto _ : state) {
        // Qt limits the value to the maximum, so the end is reached exactly and the next pass goes
        // back to the top. With a maximum of 500 the values are 0, 230, 460, 500, 0.
        bar.setValue(bar.value() < bar.maximum() ? bar.value() + 230 : 0);
        const std::clock_t start = std::clock(); // other programs don't count
        // repaint draws at once, where update would only post the painting and leave it to the
        // paused part.
        index.viewport()->repaint();
        slowest = std::max(slowest, 1000.0 * (std::clock() - start) / CLOCKS_PER_SEC);
        state.PauseTiming();
        // Ten rounds of at most about 5 ms each, in which finished thumbnails can reach the index
        // before the next scroll.
        for (int i = 0; i < 10; ++i)
            QApplication::processEvents(QEventLoop::AllEvents, 5);
        most = std::max(most, ReadSystemMemory().ownUse - before);
        state.ResumeTiming();
    }
    state.counters["SlowestMs"] = slowest;
    state.counters["MB"] = static_cast<double>(most >> 20);
}
BENCHMARK(ScrollIndex)->Iterations(200)->Unit(benchmark::kMillisecond)->UseRealTime();

}

int main(int argc, char* argv[])
{
    return MeasureInWorkstation(argc, argv);
}
