// The values in a part of a large radiograph.

#include "../tests/support/TestImageItem.h"
#include "filters/measurements/RegionValues.h"
#include "support/ScopedService.h"
#include "support/TestBuffers.h"
#include "support/TestHeader.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int kColumns = 3000;
constexpr int kRows = 4400;

void MeasureAll(benchmark::State& state, bool hasPadding)
{
    // Registered before the image loads its buffer, and declared first so that it outlives the
    // local image.
    const ScopedService<IBufferAllocator> buffers(std::make_shared<TestBufferAllocator>());
    const auto header = MakeHeader({});
    if (hasPadding)
        header->SetInt(tag::PixelPaddingValue, 0);
    const auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = kRows,
        .columns = kColumns,
        .bitsAllocated = 16,
        .bitsStored = 12,
        .highBit = 11,
        .photometricInterpretation = "MONOCHROME2"});
    // A bare pointer: header keeps the ownership and has to live as long as the image is used.
    image->dataset = header.get();
    // Loading is done here so that the loop times only the summing.
    image->LoadBuffer(0);
    // The corners are those of the image, so the region covers all 3000 * 4400 = 13.2 million
    // pixels.
    const ImageRegion region = PolygonRegion({{0, 0}, {kColumns, 0}, {kColumns, kRows}, {0, kRows}});
    for (auto _ : state)
        benchmark::DoNotOptimize(SumValues(*image, 0, region));
}

}

BENCHMARK_CAPTURE(MeasureAll, Plain, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MeasureAll, WithPadding, true)->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
