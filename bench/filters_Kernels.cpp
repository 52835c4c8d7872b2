/*
 * Times the scaling of 16-bit images to a viewport and the making of grey tables. Resampling gets
 * its buffers and placement prepared outside the loop, so only the kernel is measured, for several
 * sizes, orientations and interpolations. The grey tables need no more than a mapping and are
 * built anew in each iteration.
 */
#include "data/buffers/BufferAllocator.h"
#include "foundation/frames/GreyTable.h"
#include "foundation/frames/Resampling.h"

#include <benchmark/benchmark.h>

namespace {

void Resample(benchmark::State& state, QSize image, QSize view, int orientation, Interpolation interpolation)
{
    TBufferAllocator allocator;
    const auto source = allocator.AllocImgBuffer(image.width(), image.height(), 2);
    const auto target = allocator.AllocImgBuffer(view.width(), view.height(), 2);
    // The product is cut to 16 bits: 511 * 511 = 261121 becomes 64513, so the pattern has sharp
    // jumps.
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            source->GetWords(y)[x] = static_cast<std::uint16_t>(x * y);
    // The scale fits the whole turned image into the view: 3328 * 4096 on 1920 * 1200 gives 1200 /
    // 4096 = 0.29.
    const QSizeF turned = Orientation(orientation).Map(QSizeF(image));
    const TTransformInfo info({.imageSize = image,
        .viewSize = view,
        .orientation = Orientation(orientation),
        .scale = std::min(view.width() / turned.width(), view.height() / turned.height())});
    for (auto _ : state)
        benchmark::DoNotOptimize(ResampleImage(*source, *target, info, interpolation, 0));
}

constexpr QSize kCT(512, 512);
constexpr QSize kMammogram(3328, 4096);
constexpr QSize kScreen(1920, 1200);
constexpr QSize kPortrait(2048, 2560);

BENCHMARK_CAPTURE(Resample, CtBicubic, kCT, kScreen, 0, Interpolation::Bicubic);
BENCHMARK_CAPTURE(Resample, CtBilinear, kCT, kScreen, 0, Interpolation::Bilinear);
BENCHMARK_CAPTURE(Resample, MammogramBilinear, kMammogram, kPortrait, 0, Interpolation::Bilinear);
BENCHMARK_CAPTURE(Resample, MammogramTurnedBilinear, kMammogram, kPortrait, 1, Interpolation::Bilinear);
BENCHMARK_CAPTURE(Resample, MammogramReduced, kMammogram, kScreen, 0, Interpolation::AreaReduction);

void GreyTables(benchmark::State& state, GreyMapping mapping)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(MakeGreyTable(mapping));
}

BENCHMARK_CAPTURE(GreyTables, Linear, {.window = 4000, .level = 2000});
BENCHMARK_CAPTURE(GreyTables, WideCurve, {.window = 65000, .level = 32000, .dynamic = 1});

}

BENCHMARK_MAIN();
