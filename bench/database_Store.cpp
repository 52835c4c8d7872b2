// CT slices are filed in the image store, one after another on one thread.
#include "CtSlices.h"

#include <QCoreApplication>

// Waits for the disk count.
BENCHMARK(StoreSlices)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

int main(int argc, char* argv[])
{
    const QTemporaryDir dataFolder;
    qputenv("KORVU_DATA", dataFolder.path().toUtf8());
    const QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
