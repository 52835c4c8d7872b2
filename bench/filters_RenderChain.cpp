// From the decoded pixels of a frame to the bitmap that a viewport paints, as a view's buffer chain does it.

#include "../tests/support/TestImageItem.h"
#include "../tests/support/TestViews.h"
#include "data/buffers/BufferAllocator.h"
#include "filters/NullFilter.h"
#include "filters/framework/DualBuffer.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/services/PluginServices.h"

#include <QGuiApplication>

#include <benchmark/benchmark.h>

namespace {

// Carries one frame through the steps of a view: Fetch gets the buffer of the image, Transform
// puts it into placed, and Show applies window and level into overlay and copies that to
// backBuffer. A step reads what the one before left, so the first call of each has to follow this
// order.
struct Chain
{
    Chain(QSize image, QSize view, const char* modality)
        : size(view)
    {
        item = std::make_shared<TestImageItem>(PixelDescription{.rows = image.height(),
            .columns = image.width(),
            .bitsAllocated = 16,
            .bitsStored = 12,
            .highBit = 11,
            .photometricInterpretation = QStringLiteral("MONOCHROME2")});
        item->modality = QLatin1String(modality);
        // The size is captured by value because the item may call this after the constructor has
        // returned. The parameter pixels is the block to be filled, not the member of that name.
        item->onLoadFrame = [image](int, PixelBlockPtr& pixels) {
            pixels = std::make_shared<TPixelBlock>(std::size_t(image.width()) * image.height() * 2);
            unsigned noise = 1;
            // The value rises by 1 every 8000 pixels, with noise of 0 to 31 on top. A mammogram of
            // 3328 * 4096 reaches at most 1703 + 31 = 1734; the mask would keep larger images
            // within 12 bits.
            for (int i = 0; std::uint16_t & pixel : pixels->Words()) {
                noise = noise * 1664525 + 1013904223;
                pixel = static_cast<std::uint16_t>((i++ / 8000 + (noise >> 27)) & 4095);
            }
            return TAcquisitionStatus::acqLoaded;
        };
        item->LoadBuffer(0);
        pixels = item->AcquireBuffer(0); // stay in memory
        // Here view alone means the size passed to the constructor, so the member needs this->.
        this->view.item = item;
        // The callbacks keep this, so a Chain must not be copied or moved; FirstPicture holds it
        // by pointer.
        placed.SetOnAllocBuffer(
            [this](IDualBuffer&) { return allocator->AllocImgBuffer(size.width(), size.height(), 2); });
        const auto allocBitmap = [this](IDualBuffer&) {
            return allocator->AllocBitmapBuffer(size.width(), size.height());
        };
        overlay.SetOnAllocBuffer(allocBitmap);
        backBuffer.SetOnAllocBuffer(allocBitmap);
    }

    void Fetch()
    {
        // Clears first, so that the loop does not get back a buffer the item still holds. The
        // pixels themselves remain, as the constructor keeps a reference to them.
        item->ClearBufferIntf(0);
        frame = item->GetImageBuffer(0);
    }
    void Transform()
    {
        // The result is published only when the filter succeeded; Show reads placed afterwards.
        BufferWriter writer(placed);
        if (transformation->ApplyFilter(&view, frame.get(), writer.Get(), transformationSetting.get()))
            writer.Publish();
    }
    void Show()
    {
        {
            // The inner block closes the writer of overlay before the reader below opens the same
            // buffer.
            const BufferReader reader(placed);
            BufferWriter writer(overlay);
            if (windowLevel->ApplyFilter(&view, reader.Get(), writer.Get(), windowLevelSetting.get()))
                writer.Publish();
        }
        const BufferReader reader(overlay);
        BufferWriter writer(backBuffer);
        if (finalCopy.ApplyFilter(nullptr, reader.Get(), writer.Get(), nullptr))
            writer.Publish();
    }

    void Render()
    {
        Fetch();
        Transform();
        Show();
    }

    QSize size;
    // Looked up at construction, so the allocator must be registered before the first Chain; main
    // does that.
    std::shared_ptr<IBufferAllocator> allocator = FindService<IBufferAllocator>();
    std::shared_ptr<TestImageItem> item;
    ConstPixelBlockPtr pixels;
    TestView view;
    std::shared_ptr<TLTransformationFilter> transformation = std::make_shared<TLTransformationFilter>();
    std::shared_ptr<TWindowLevelFilter> windowLevel = std::make_shared<TWindowLevelFilter>();
    TNULLFilter finalCopy;
    std::shared_ptr<IFilterSetting> transformationSetting = transformation->CreateFilterSetting();
    // The lambda uses windowLevel, which therefore has to be declared above. transformationSetting
    // depends on transformation in the same way.
    std::shared_ptr<IFilterSetting> windowLevelSetting = [this] {
        auto setting = std::make_shared<TWindowLevelFS>(windowLevel);
        EditValues(
            *setting, nullptr, [](WindowLevelValues& values) { values.window = 2000, values.level = 1000; });
        return setting;
    }();
    std::shared_ptr<IImgBuffer> frame;
    TDualBuffer placed{bufferkind::Second16Bit, true, QString()};
    TDualBuffer overlay{bufferkind::Overlay, false, QString()};
    TDualBuffer backBuffer{bufferkind::BackBuffer, true, QString()};
};

void WholeChain(benchmark::State& state, QSize image, QSize view, const char* modality)
{
    Chain chain(image, view, modality);
    for (int i = 0; i < 3; ++i)
        chain.Render(); // the first pictures fill the pool of buffers
    for (auto _ : state)
        chain.Render();
}

// Nothing is in the pool of buffers yet.
void FirstPicture(benchmark::State& state, QSize image, QSize view, const char* modality)
{
    // Building and destroying the chain is kept out of the time. All rounds share one allocator,
    // so its cached buffers are released before the timer runs again; otherwise a later round
    // could reuse those of an earlier one.
    for (auto _ : state) {
        state.PauseTiming();
        auto chain = std::make_unique<Chain>(image, view, modality);
        chain->allocator->ReleaseCachedBuffers();
        state.ResumeTiming();
        chain->Render();
        state.PauseTiming();
        chain.reset();
        state.ResumeTiming();
    }
}

void Fetch(benchmark::State& state, QSize image, const char* modality)
{
    // The image size doubles as view size, because nothing is placed or shown.
    Chain chain(image, image, modality);
    for (auto _ : state)
        chain.Fetch();
}

void WindowDrag(benchmark::State& state, QSize image, QSize view, const char* modality)
{
    Chain chain(image, view, modality);
    // The frame is fetched and placed once, as dragging the window leaves the placement alone; the
    // loop then repeats Show.
    chain.Fetch();
    chain.Transform();
    for (auto _ : state)
        chain.Show();
}

constexpr QSize kCT(512, 512);
constexpr QSize kMammogram(3328, 4096);
constexpr QSize kScreen(1920, 1200);
constexpr QSize kFiveMegapixels(2048, 2560);

BENCHMARK_CAPTURE(WholeChain, Ct, kCT, kScreen, "CT")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(WindowDrag, Ct, kCT, kScreen, "CT")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Fetch, Mammogram, kMammogram, "MG")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FirstPicture, Mammogram, kMammogram, kFiveMegapixels, "MG")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(WholeChain, Mammogram, kMammogram, kFiveMegapixels, "MG")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(WindowDrag, Mammogram, kMammogram, kFiveMegapixels, "MG")
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}

int main(int argc, char* argv[])
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication application(argc, argv);
    TPluginServices::Instance().Register<IBufferAllocator>(std::make_shared<TBufferAllocator>());
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    // Each Chain is local to its benchmark, so none is left to hold the allocator when the
    // services shut down.
    TPluginServices::Instance().Shutdown();
}
