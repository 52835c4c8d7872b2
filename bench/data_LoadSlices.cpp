// What a slice costs to load, from the file to its place in the tree, with few and with many loaded before
// it.

#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/items/DicomDataFactory.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/PluginServices.h"

#include <QCoreApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

namespace {

// Measures how long 500 more slices take to load when 0, 2,000 or 4,500 are in the container
// already. SliceFolder writes 5,000 files of one series once; Load asks for a range of them and
// handles events until the last has arrived. LoadMoreSlices uses it twice in each pass, untimed
// for the slices that come before and timed for the rest. A Watcher takes part in both, so the
// cost of looking at the series is in the measured time.
constexpr int kSlicesAtOnce = 500;
constexpr int kSlices = 5000;

// A series of small CT slices.
class SliceFolder
{
public:
    SliceFolder()
    {
        TDicomObject slice;
        // One slice is the pattern for all. Its series UID isn't touched, so the copies make up a
        // single series, while new instance UIDs keep them apart.
        slice.LoadFromFile(
            QStringLiteral("/usr/lib/python3/dist-packages/pydicom/data/test_files/CT_small.dcm"));
        for (int i = 0; i < kSlices; ++i) {
            slice.Data().SetString(tag::SOPInstanceUID, QStringLiteral("1.2.3.%1").arg(i));
            slice.Data().SetInt(tag::InstanceNumber, i);
            slice.SaveToFile(FileName(i));
        }
    }
    QString FileName(int index) const { return m_folder.filePath(QString::number(index)); }

private:
    QTemporaryDir m_folder;
};

// Looks at the whole series each time, as lists and thumbnails do.
class Watcher : public IDataContainerEvents
{
public:
    int instances = 0;
    void InstanceAdded(const std::shared_ptr<TInstance>& instance, int) override
    {
        instances = instance->GetSeries()->GetReadAccess().Count();
    }
};

void Load(IDataLoader& loader, const SliceFolder& folder, int first, int count)
{
    // One action stands for the whole range, so its pending state and count of failures cover all
    // the files.
    const auto action = TLoadAction::CreateForFiles({});
    action->SetExpectedCount(count);
    for (int i = first; i < first + count; ++i)
        loader.Load({.fileName = folder.FileName(i), .action = action, .loaded = true});
    while (action->IsPending())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    // qFatal ends the program, so a range with failures doesn't pass for a fast one.
    if (action->GetFailedCount() > 0)
        qFatal("%d slices were not loaded", action->GetFailedCount());
}

void LoadMoreSlices(benchmark::State& state)
{
    // Static, so that the 5,000 files are written once for all three arguments, before the first
    // measured loop.
    static const SliceFolder folder;
    const int loadedBefore = static_cast<int>(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        TDataContainer2 container;
        Watcher watcher;
        Subscription subscription = container.AddEventSink(&watcher);
        Load(container.GetDataLoader(), folder, 0, loadedBefore);
        state.ResumeTiming();
        // Continues where the first call stopped: with 4,500 loaded it takes 4500 to 4999, the
        // last of the files.
        Load(container.GetDataLoader(), folder, loadedBefore, kSlicesAtOnce);
        state.PauseTiming();
        // This must be read before the patients are cleared, while the pixels are still held.
        state.counters["pixel MB"] = static_cast<double>(TPixelBlock::TotalBytes()) / 1e6;
        // The container is destroyed at the end of the loop's body, when the clock runs again.
        // Emptying it here keeps most of that work out of the time.
        container.GetPatientsList().ClearAll();
        subscription.End();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kSlicesAtOnce);
}
// The processor time is that of the whole process, so work in other threads of the loader counts
// as well.
BENCHMARK(LoadMoreSlices)
    ->Arg(0)
    ->Arg(2000)
    ->Arg(kSlices - kSlicesAtOnce)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

}

int main(int argc, char* argv[])
{
    QCoreApplication application(argc, argv);
    RegisterDicomDataFactory();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    // The services are shut down while the application object still exists.
    TPluginServices::Instance().Shutdown();
}
