// A film of 400 frames, and 500 slices as pictures. The memory that this takes must not grow with their
// number.

#include "RunningViews.h"
#include "data/buffers/FilmFrames.h"
#include "data/items/DicomDataFactory.h"
#include "export/ExportRun.h"
#include "export/pictures/ExportViews.h"
#include "export/pictures/Film.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/viewer/ImageExportConfig.h"
#include "interfaces/DataItem.h"

#include <QEventLoop>
#include <QTemporaryDir>

namespace {

std::shared_ptr<IViewItem> MakeView(const QString& fileName, int side, int frames)
{
    TDicomObject object;
    TDataset& data = object.Data();
    data.SetString(tag::SOPClassUID, QStringLiteral("1.2.840.10008.5.1.4.1.1.12.1"));
    data.SetString(tag::SOPInstanceUID, QStringLiteral("1.2.3.4"));
    data.SetString(tag::PatientName, QStringLiteral("Doe^Jane"));
    data.SetString(tag::Modality, QStringLiteral("XA"));
    data.SetString(tag::PhotometricInterpretation, QStringLiteral("MONOCHROME2"));
    data.SetString(tag::NumberOfFrames, QString::number(frames));
    data.SetInt(tag::SamplesPerPixel, 1);
    data.SetInt(tag::Rows, side);
    data.SetInt(tag::Columns, side);
    data.SetInt(tag::BitsAllocated, 8);
    data.SetInt(tag::BitsStored, 8);
    data.SetInt(tag::HighBit, 7);
    data.SetInt(tag::PixelRepresentation, 0);
    QByteArray pixels(qsizetype{side} * side * frames, Qt::Uninitialized);
    // The value is column / 8 plus row / 16, with rows counted on through the frames. At 1024
    // pixels a side each frame is 64 brighter than the one before, and as a byte wraps at 256,
    // frame 4 equals frame 0.
    for (qsizetype i = 0; i < pixels.size(); ++i)
        pixels[i] = static_cast<char>(i % side / 8 + i / side / 16);
    data.Put(TElement::CreateFromData(tag::PixelData, pixels, VR::OB));
    object.SaveToFile(fileName);
    // The view is opened from the file, not from the object, so the callers keep the folder longer
    // than their views.
    return TDicomViewFactory().CreateViewItem(TDicomDataFactory().CreateItem({.fileName = fileName}), 0);
}

// In megabytes, since it was reset
double PeakMemory()
{
    // The kernel writes a line like "VmHWM: 204800 kB"; the six characters of the name are cut off
    // and 204800 / 1024 gives 200. Where the file cannot be opened, the result is 0.
    QFile status(QStringLiteral("/proc/self/status"));
    if (status.open(QFile::ReadOnly))
        for (const QByteArray& line : status.readAll().split('\n'))
            if (line.startsWith("VmHWM:"))
                return line.mid(6).trimmed().split(' ').front().toDouble() / 1024;
    return 0;
}
void ResetPeakMemory()
{
    // Writing 5 sets the peak back to the memory in use now. Otherwise the peak of an earlier
    // benchmark would hide what this one takes.
    QFile control(QStringLiteral("/proc/self/clear_refs"));
    if (control.open(QFile::WriteOnly))
        control.write("5");
}

// Runs the export once per iteration and waits in an event loop until it ends. The callers build
// their views before, so the memory of these counts as the starting level and not as extra.
template <class Work> void Measure(benchmark::State& state, int count, Work work)
{
    ResetPeakMemory();
    const double before = PeakMemory();
    for (auto _ : state) {
        TExportRun run;
        QEventLoop loop;
        // Connected before the start so that the end is not missed. A quit before exec has no
        // effect, so Ended has to arrive while the loop runs.
        QObject::connect(&run, &TExportRun::Ended, &loop, &QEventLoop::quit);
        run.Start(count, [&] { work(run); });
        loop.exec();
        if (!run.IsComplete())
            state.SkipWithError(qPrintable(run.DescribeProblems()));
    }
    // This is the highest point of all iterations above the start, not their sum.
    state.counters["extra MB"] = PeakMemory() - before;
    state.counters["pixels left MB"] = double(TPixelBlock::TotalBytes() >> 20);
}

void ExportFilm(benchmark::State& state)
{
    constexpr int kFrames = 400;
    const QTemporaryDir folder;
    const auto view = MakeView(folder.filePath(QStringLiteral("source")), 1024, kFrames);
    // Set before the work starts, because the film options are fetched inside it.
    ImageExportConfig().CompressionType = int(state.range(0));
    const ExportedViews views{view};
    Measure(state, kFrames, [&](TExportRun& run) {
        WriteFilm(run, GetFilmFrames(views), WithSize(GetFilmOptions(), *view, 1), 25,
            folder.filePath(QStringLiteral("film.avi")));
    });
}
BENCHMARK(ExportFilm)->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();

void ExportSlices(benchmark::State& state)
{
    constexpr int kSlices = 500;
    const QTemporaryDir folder;
    ExportedViews views;
    for (int i = 0; i < kSlices; ++i)
        views.push_back(MakeView(folder.filePath(QStringLiteral("I%1").arg(i)), 512, 1));
    // The names are settled before the measurement, which therefore covers ExportViews alone.
    const QStringList names = NameExportedFiles(views, folder.filePath(QStringLiteral("slice.jpg")));
    Measure(state, kSlices, [&](TExportRun& run) { ExportViews(run, views, names, 1); });
}
BENCHMARK(ExportSlices)->Unit(benchmark::kMillisecond)->UseRealTime();

}

int main(int argc, char* argv[])
{
    return MeasureViews(argc, argv,
        [](TPluginServices& services) { services.Register<TFilmFrames>(std::make_shared<TFilmFrames>()); });
}
