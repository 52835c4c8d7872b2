// A decoded mammogram becomes a display buffer.
#include "../tests/support/ScopedService.h"
#include "../tests/support/TestBuffers.h"
#include "../tests/support/TestImageItem.h"
#include "foundation/frames/RawFetch.h"

#include <benchmark/benchmark.h>

namespace {

// Soft tissue before a dark background, as the values of a radiograph lie.
PixelBlockPtr MakeMammogram(const PixelDescription& d)
{
    auto block = std::make_shared<TPixelBlock>(d.FrameSize());
    const auto words = block->Words();
    // With 4096 columns the first 1365 of a row (4096 / 3) get values from 0 to 15 and the rest
    // 1200 to 2099, so all of them fit into the 12 stored bits.
    for (std::size_t i = 0; i < words.size(); ++i) {
        const int x = static_cast<int>(i % d.columns);
        words[i] = x < d.columns / 3 ? i * 7 % 16 : 1200 + i * 2654435761u % 900;
    }
    return block;
}

// Image, pixels and target buffer are made once before the loop, so that an iteration times
// FetchPixels alone.
void FetchMammogram(benchmark::State& state, bool isSigned, int highBit, const char* modality)
{
    const PixelDescription description{.rows = 4096,
        .columns = 4096,
        .bitsAllocated = 16,
        .bitsStored = 12,
        .highBit = highBit,
        .isSigned = isSigned,
        .photometricInterpretation = "MONOCHROME2"};
    TestImageItem image(description);
    image.modality = modality;
    const PixelBlockPtr pixels = MakeMammogram(description);
    TestBuffer buffer(description.columns, description.rows, 2); // as from the pool: its memory is there
    for (auto _ : state)
        FetchPixels(image, 0, *pixels, buffer);
}

}

// This case and PlainRange differ in nothing but the modality, so the gap between their times is
// the cost of what FetchPixels does for it. SignedInHighBits has its 12 bits at 4 to 15 instead of
// 0 to 11.
BENCHMARK_CAPTURE(FetchMammogram, WithDisplayRange, false, 11, "MG")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FetchMammogram, SignedInHighBits, true, 15, "MG")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FetchMammogram, PlainRange, false, 11, "CT")->Unit(benchmark::kMillisecond);

BENCHMARK_MAIN();
