// CT slices come over one association and are filed in the image store, beside the same slices filed from the
// disk.
#include "CtSlices.h"
#include "frame/config/exchange/DicomserviceConfig.h"
#include "frame/config/folders/DatabasePreferences.h"
#include "network/services/StoreImages.h"
#include "workstation/ImageReceiver.h"

#include <QCoreApplication>

namespace {

void ReceiveSlices(benchmark::State& state)
{
    const QTemporaryDir sources;
    const QStringList files = WriteSlices(sources.path());
    for (auto _ : state) {
        state.PauseTiming();
        const QTemporaryDir folder;
        const auto application = std::make_shared<TestApplication>(folder.path());
        const ScopedService<IApplication> service(application);
        const ScopedService<IDataBase> store(std::make_shared<TImageStore>());
        CreateImageDatabase(application->GetDatabaseFile());
        DBPreferences().DBFile = application->GetDatabaseFile();
        DBPreferences().PicFolder = folder.path();
        DicomserviceConfig().ServerPort = ReceiverSettings::kAnyFreePort;
        TImageReceiver receiver([](const QStringList&) {});
        receiver.Start();
        TStoreImages images;
        images.node = {"BENCH", "KORVU", "127.0.0.1", static_cast<std::uint16_t>(receiver.GetPort())};
        for (const QString& file : files)
            images.AddFile(file);
        state.ResumeTiming();

        images.SendAll();

        state.PauseTiming();
        receiver.Stop();
        GetConnectionPool().DropIdleConnections();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kSlices);
}

}

// Waits for the disk count.
BENCHMARK(StoreSlices)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(3);
BENCHMARK(ReceiveSlices)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1)->Repetitions(3);

int main(int argc, char* argv[])
{
    const QTemporaryDir dataFolder;
    qputenv("KORVU_DATA", dataFolder.path().toUtf8());
    const QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
