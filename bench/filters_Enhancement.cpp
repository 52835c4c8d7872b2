/*
 * Times two filters, sharpening and noise reduction, on a noisy 16-bit picture of 21 megapixels.
 * Each benchmark builds its own pair of buffers before the timing starts, and the filter then
 * reads the source and writes the destination in every iteration.
 */
#include "data/buffers/BufferAllocator.h"
#include "filters/enhancement/NoiseReductionFilter.h"
#include "filters/enhancement/UnsharpMask.h"

#include <benchmark/benchmark.h>

#include <random>

namespace {

constexpr int kWidth = 5250; // 21 megapixels
constexpr int kHeight = 4000;

struct Pictures
{
    Pictures()
    {
        std::minstd_rand noise;
        // Values run from 8000 to at most 8000 + 3999 + 199 = 12198, a slope with noise that stays
        // within 16 bits.
        for (int y = 0; y < kHeight; ++y)
            for (std::uint16_t& value : source->GetWords(y))
                value = static_cast<std::uint16_t>(8000 + y + noise() % 200);
    }

    // Has to stay first, since the two buffers below are allocated from it during initialisation.
    TBufferAllocator allocator;
    std::shared_ptr<IImgBuffer> source = allocator.AllocImgBuffer(kWidth, kHeight, 2);
    std::shared_ptr<IImgBuffer> destination = allocator.AllocImgBuffer(kWidth, kHeight, 2);
};

void Sharpen(benchmark::State& state)
{
    Pictures pictures;
    const UnsharpMask mask{.kernel = static_cast<int>(state.range(0)), .gain = 3, .limit = 6554};
    for (auto _ : state)
        ApplyUnsharpMask(mask, *pictures.source, *pictures.destination);
}
BENCHMARK(Sharpen)->Arg(21)->Arg(201)->Unit(benchmark::kMillisecond)->UseRealTime();

void Smooth(benchmark::State& state)
{
    Pictures pictures;
    for (auto _ : state)
        SmoothPixels(*pictures.source, *pictures.destination);
}
BENCHMARK(Smooth)->Unit(benchmark::kMillisecond)->UseRealTime();

}

BENCHMARK_MAIN();
