// Films on their way into a job file.

#include "RunningViews.h"
#include "foundation/services/PluginServices.h"
#include "print/preview/PrintRenderer.h"
#include "support/TestImageItem.h"
#include "viewer/views/ViewItemCloner.h"

#include <QDir>
#include <QTemporaryFile>

#include <sys/resource.h>

namespace {

std::shared_ptr<IViewItem> ShowRadiograph(const QString& file)
{
    const auto image = std::make_shared<TestImageItem>(PixelDescription{.rows = 2500,
        .columns = 2000,
        .bitsAllocated = 16,
        .bitsStored = 12,
        .highBit = 11,
        .photometricInterpretation = QStringLiteral("MONOCHROME2")});
    image->SetFileName(file);
    // The size is captured, not the image: the image owns this function, and a shared pointer to
    // itself in it would keep it alive forever.
    image->onLoadFrame = [size = image->GetPixelDescription().FrameSize()](int, PixelBlockPtr& pixels) {
        pixels = std::make_shared<TPixelBlock>(size);
        // The division comes before the mask, so the value is the number of the row: 0 in the
        // first, 2499 in the last of the 5,000,000 pixels. That is below 4095, so the ramp doesn't
        // start again.
        for (int i = 0; std::uint16_t & pixel : pixels->Words())
            pixel = static_cast<std::uint16_t>(i++ / 2000 & 4095);
        return TAcquisitionStatus::acqLoaded;
    };
    return TViewItemCloner::CloneViewItem(TDicomViewFactory().CreateViewItem(image, 0));
}

// 14 x 17 inches at 300 dots an inch, an image on each.
void PrintFilms(benchmark::State& state)
{
    QTemporaryFile file;
    file.open();
    PrintFields fields;
    for (int i = 0; i < state.range(0); ++i)
        fields.push_back(ShowRadiograph(file.fileName()));
    TPrintParam params(QStringLiteral("Bench"));
    params.Choose(PrintList::DisplayFormats, QStringLiteral("STANDARD\\1,1"));
    params.Choose(PrintList::FilmSizes, QStringLiteral("14INX17IN"));
    TDicomPrinter printer(params);
    for (auto _ : state) {
        TPrintRenderer({.fields = fields, .fieldCount = 1, .params = params}, {}, [](int, int) {
        }).RenderDICOMPrint(printer);
        // The finished job is removed in every iteration, so that films don't pile up, but its
        // removal isn't part of the time.
        state.PauseTiming();
        printer.RemoveQueue();
        state.ResumeTiming();
    }
    // The peak of the whole process in MB, which never falls. The run with 2 films must therefore
    // come before the one with 20, or it would show the larger peak.
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    state.counters["MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}
BENCHMARK(PrintFilms)->Arg(2)->Arg(20)->Unit(benchmark::kMillisecond)->UseRealTime();

}

int main(int argc, char* argv[])
{
    return MeasureViews(argc, argv);
}
