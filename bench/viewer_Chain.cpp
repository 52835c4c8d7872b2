// From the decoded pixels of a frame to the picture on the screen.

#include "../tests/support/TestImageItem.h"
#include "RunningViews.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/services/PluginServices.h"
#include "viewer/views/DicomViewItem.h"

#include <QPainter>

namespace {

struct Case
{
    const char* modality;
    QSize image;
    QSize view;
};
// Fitted into its view, this image is enlarged (1200 / 512 is about 2.3), while the mammogram is
// reduced (2048 / 3328 is about 0.6). So the two cases cover both directions of scaling.
constexpr Case kCT{"CT", {512, 512}, {1920, 1200}};
constexpr Case kMammogram{"MG", {3328, 4096}, {2048, 2560}};

std::shared_ptr<TestImageItem> MakeImage(const Case& c)
{
    auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = c.image.height(),
        .columns = c.image.width(),
        .bitsAllocated = 16,
        .bitsStored = 12,
        .highBit = 11,
        .photometricInterpretation = QStringLiteral("MONOCHROME2")});
    image->modality = QLatin1String(c.modality);
    // Captures the size only: the image owns the function, and a pointer to itself would keep it
    // alive.
    image->onLoadFrame = [size = image->GetPixelDescription().FrameSize()](int, PixelBlockPtr& pixels) {
        pixels = std::make_shared<TPixelBlock>(size);
        unsigned noise = 1;
        for (int i = 0; std::uint16_t & pixel : pixels->Words()) {
            // Unsigned arithmetic wraps, and each call starts at 1, so every run gets the same
            // picture. The top five bits add 0 to 31 to a slow ramp: the CT slice reaches at most
            // 32 + 31 = 63, the mammogram 1703 + 31 = 1734. The mask changes neither.
            noise = noise * 1664525 + 1013904223;
            pixel = static_cast<std::uint16_t>((i++ / 8000 + (noise >> 27)) & 4095);
        }
        return TAcquisitionStatus::acqLoaded;
    };
    // Loads the frame at once, so that OpenView can take hold of its pixels and no benchmark has
    // to wait for this function.
    image->LoadBuffer(0);
    return image;
}

// A view with its image and a screen to paint on. A benchmark changes a setting through Change and
// then calls Show, which renders and paints in the calling thread. The members depend on their
// order: the pixels and the view are initialized from m_image, which has to come first.
class OpenView
{
public:
    explicit OpenView(const Case& c)
        : m_image(MakeImage(c))
        , m_pixels(m_image->AcquireBuffer(0))
        , m_view(TDicomViewItem::Create(m_image, 0))
        , m_screen(c.view, QImage::Format_RGB32)
    {
        m_screen.fill(Qt::black); // its memory is there
        m_view->SetRenderSize(c.view);
        Change<WindowLevelValues>(filterid::WindowLevel, [](auto& values) { values.window = 2000; });
    }

    // Finds the setting of the filter and lets the step edit its values in place. Values must be
    // the type that this filter's setting holds, otherwise the cast to a reference throws
    // std::bad_cast.
    template <class Values, class Step> void Change(std::string_view filter, Step step)
    {
        const auto setting = m_view->FindFilterSetting(filter);
        EditValues(dynamic_cast<TValueSetting<Values>&>(*setting), nullptr, step);
    }
    // m_pixels still holds the decoded pixels after this call.
    void ForgetFrame() { m_image->ClearBufferIntf(0); }
    void Show(benchmark::State& state)
    {
        // Rendering has to be done before Paint can show its result. Any other outcome marks the
        // benchmark as failed, so that an empty picture isn't taken for a fast one.
        if (m_view->Render(true) != RenderResult::Done)
            state.SkipWithError("nothing was rendered");
        QPainter painter(&m_screen);
        m_view->Paint(painter);
    }

private:
    const std::shared_ptr<TestImageItem> m_image;
    const ConstPixelBlockPtr m_pixels; // stay in memory
    const std::shared_ptr<TDicomViewItem> m_view;
    QImage m_screen;
};

// Nothing is in the pool of buffers yet.
void FirstPicture(benchmark::State& state, const Case& c)
{
    for (auto _ : state) {
        state.PauseTiming();
        auto view = std::make_unique<OpenView>(c);
        // Emptied after the view is built, because building it may itself leave buffers in the
        // pool. Neither that nor the destruction below is timed.
        FindService<IBufferAllocator>()->ReleaseCachedBuffers();
        state.ResumeTiming();
        view->Show(state);
        state.PauseTiming();
        view.reset();
        state.ResumeTiming();
    }
}

void WholeChain(benchmark::State& state, const Case& c)
{
    OpenView view(c);
    // The first picture is made before the loop, here and in the benchmarks below, so what is
    // needed only once isn't measured. That is the difference from FirstPicture.
    view.Show(state);
    for (auto _ : state) {
        view.ForgetFrame();
        view.Change<TransformationValues>(filterid::Transformation, [](auto&) {});
        view.Show(state);
    }
}

void Zoom(benchmark::State& state, const Case& c)
{
    OpenView view(c);
    view.Show(state);
    for (auto _ : state) {
        // Swings around 3 / 1.9, about 1.58, with steps that shrink by a tenth: from 1 it goes to
        // 2.1, 1.11, 2.001 and 1.199. So the picture has another size each time, and the factor
        // never runs away.
        view.Change<TransformationValues>(
            filterid::Transformation, [](auto& values) { values.zoomFactor = 3 - values.zoomFactor * 0.9; });
        view.Show(state);
    }
}

void WindowDrag(benchmark::State& state, const Case& c)
{
    OpenView view(c);
    view.Show(state);
    for (auto _ : state) {
        // Moves on by 7 and starts again below 2000: 1995 becomes 2. Each picture thus differs
        // from the one before it.
        view.Change<WindowLevelValues>(
            filterid::WindowLevel, [](auto& values) { values.level = std::fmod(values.level + 7, 2000); });
        view.Show(state);
    }
}

// A point among twenty measurements follows the mouse.
void PointDrag(benchmark::State& state, const Case& c)
{
    OpenView view(c);
    view.Change<MeasurementValues>(filterid::Measurements, [&](MeasurementValues& values) {
        const QPointF size(c.image.width(), c.image.height());
        const auto at = [&](double x, double y) { return QPointF(size.x() * x, size.y() * y); };
        // The heights go from 0.1 to 0.86 of the image and the points lie up to 0.05 above or
        // below, so everything stays inside the picture. The first two kinds of graphics take
        // turns.
        for (int i = 0; i < 20; ++i) {
            const double y = 0.1 + i * 0.04;
            values.graphics.push_back({.kind = &GraphicKinds()[i % 2],
                .points = {at(0.3, y), at(0.45, y + 0.05), at(0.4, y - 0.05)},
                .label = at(0.5, y)});
        }
    });
    view.Show(state);
    for (auto _ : state) {
        view.Change<MeasurementValues>(filterid::Measurements, [](MeasurementValues& values) {
            // A reference into the point, so the assignment moves it. The result is at least 100
            // and below 400, inside both images: in the CT slice 153.6 becomes 260.6, then 367.6,
            // then 174.6.
            double& x = values.graphics[0].points[0].rx();
            x = std::fmod(x + 7, 300) + 100;
        });
        view.Show(state);
    }
}

// Registers a benchmark for both images. Real time is measured, so that work in other threads
// counts as well.
#define BENCHMARK_VIEW(what)                                                                                 \
    BENCHMARK_CAPTURE(what, Ct, kCT)->UseRealTime()->Unit(benchmark::kMillisecond);                          \
    BENCHMARK_CAPTURE(what, Mammogram, kMammogram)->UseRealTime()->Unit(benchmark::kMillisecond)

BENCHMARK_VIEW(FirstPicture);
BENCHMARK_VIEW(WholeChain);
BENCHMARK_VIEW(Zoom);
BENCHMARK_VIEW(WindowDrag);
BENCHMARK_VIEW(PointDrag);

}

int main(int argc, char* argv[])
{
    // PointDrag changes the setting of this filter, so it is registered in addition to what
    // MeasureViews provides.
    return MeasureViews(argc, argv, [](TPluginServices& services) {
        services.Register<IFilter>(std::make_shared<TMeasurementsFilter>());
    });
}
