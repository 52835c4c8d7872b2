// CT slices come over one association and are filed in the image store, beside the same slices filed from the
// disk.
#include "CtSlices.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "network/services/StoreImages.h"
#include "workstation/ImageReceiver.h"

#include <QCoreApplication>

namespace {

// Compares filing CT slices received over the network with StoreSlices. Each pass of ReceiveSlices
// sets up an empty store, points the preferences to it, starts a receiver and queues the files;
// just SendAll is timed. Main registers both benchmarks in turns and runs them.
void ReceiveSlices(benchmark::State& state)
{
    const QTemporaryDir sources;
    const QStringList files = WriteSlices(sources.path());
    for (auto _ : state) {
        state.PauseTiming();
        // A new store for every pass, so no slice is already filed when it arrives. The optional
        // allows it to be removed while the clock is paused.
        std::optional<EmptyStore> database(std::in_place);
        DBPreferences().DBFile = database->application->GetDatabaseFile();
        DBPreferences().PicFolder = database->folder.path();
        DicomserviceConfig().ServerPort = ReceiverSettings::kAnyFreePort;
        TImageReceiver receiver([](const QStringList&) {});
        receiver.Start();
        TStoreImages images;
        // The port is asked for after Start, because kAnyFreePort leaves the choice open until
        // then.
        images.node = {"BENCH", "KORVU", "127.0.0.1", static_cast<std::uint16_t>(receiver.GetPort())};
        for (const QString& file : files)
            images.AddFile(file);
        state.ResumeTiming();

        images.SendAll();

        state.PauseTiming();
        // The receiver stops first, since it files into the store that the next line removes.
        receiver.Stop();
        database.reset();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kSlices);
}

}

int main(int argc, char* argv[])
{
    const QTemporaryDir dataFolder;
    // Set before the application and the benchmarks, so that they start with an empty data folder
    // of their own.
    qputenv("KORVU_DATA", dataFolder.path().toUtf8());
    const QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    const auto add = [](const char* name, void (*run)(benchmark::State&)) {
        benchmark::RegisterBenchmark(name, run)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);
    };
    // In turns, since the disk isn't equally fast all the time. Waits for it count.
    for (int turn = 0; turn < 3; ++turn) {
        // Three rounds of both names make six runs of one iteration each, in the order of
        // registration.
        add("StoreSlices", StoreSlices);
        add("ReceiveSlices", ReceiveSlices);
    }
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
