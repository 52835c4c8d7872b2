// Mammograms and their CAD reports among many loaded images.
#include "data/container/DataContainer.h"
#include "data/container/PatientTree.h"
#include "foundation/services/PluginServices.h"
#include "support/TestApplication.h"
#include "support/TestHeader.h"
#include "support/TestImageItem.h"
#include "viewer/cad/CADResults.h"

#include <QApplication>
#include <QTemporaryDir>

#include <benchmark/benchmark.h>

#include <thread>

namespace {

// Series 3 and number 2 give the series UID 3 and the instance UID 3.2. The other identifiers are
// the same for every image, so all series belong to one study. The container comes from the
// services and must be registered before the first call.
void Add(const std::shared_ptr<TestImageItem>& image, int series, int number)
{
    const auto identifiers = TDicomIdfrs::CreateForInstance(
        "P", "P", "S", QString::number(series), QStringLiteral("%1.%2").arg(series).arg(number));
    RequireService<IDataContainer2>("IDataContainer2")
        ->GetOrAddSeries(identifiers)
        ->Add(std::make_shared<TInstance>(KeysOf(identifiers), image));
}

// One more mammogram, with or without somebody who brings it together with its findings.
void AddMammogram(benchmark::State& state, bool hasFindings)
{
    const auto container = std::make_shared<TDataContainer2>();
    // Registered for this run only and taken out at the end, so the next case starts with an empty
    // container.
    TPluginServices::Instance().Register<IDataContainer2>(container);
    TCADResults results;
    if (hasFindings)
        results.Initialize();
    const PixelDescription layout{.rows = 8, .columns = 8, .photometricInterpretation = "MONOCHROME2"};
    const auto slice = MakeHeader({{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.2"}});
    const auto mammogram = MakeHeader({{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.1.2"}});
    // The image gets a pointer to the header, not a copy: 5,000 slices share one, which must exist
    // as long as an image may be asked for it.
    const auto make = [&](TDataset& header) {
        auto image = std::make_shared<TestImageItem>(layout);
        image->dataset = &header;
        return image;
    };
    for (int i = 0; i < 5000; ++i)
        Add(make(*slice), 1, i);
    const auto report = MakeHeader({{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.88.50"}});
    for (int i = 0; i < 4; ++i)
        Add(make(*report), 3, i);
    // Counts on over the iterations, so that each mammogram is a new instance (2.1, 2.2 and so on)
    // and not one that is already there.
    int number = 0;
    for (auto _ : state) {
        state.PauseTiming();
        std::this_thread::sleep_for(std::chrono::milliseconds(2 * TThrottle::kInterval)); // not in a burst
        // Queued events and timers that ran out during the pause are handled here, where the clock
        // stands still, and don't burden the next Add.
        QCoreApplication::processEvents();
        state.ResumeTiming();
        Add(make(*mammogram), 2, ++number);
    }
    results.Finalize();
    TPluginServices::Instance().Unregister<IDataContainer2>(container);
}
// The number is fixed because of the pause in each iteration: left to itself, the library would
// repeat such a short step very often and sleep every time.
BENCHMARK_CAPTURE(AddMammogram, Alone, false)->Iterations(20)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(AddMammogram, WithFindings, true)->Iterations(20)->Unit(benchmark::kMicrosecond);

}

int main(int argc, char* argv[])
{
    // Must be set before the application is created, as its constructor loads the platform plugin.
    // No screen is needed then.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    const QTemporaryDir folder;
    TPluginServices::Instance().Register<IApplication>(std::make_shared<TestApplication>(folder.path()));
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    // The services are shut down while the application object and the folder still exist.
    TPluginServices::Instance().Shutdown();
}
