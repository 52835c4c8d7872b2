// CT slices are filed in the image store, one after another on one thread.
#include "CtSlices.h"

// Waits for the disk count.
BENCHMARK(StoreSlices)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

int main(int argc, char* argv[])
{
    return MeasureStores(argc, argv);
}
