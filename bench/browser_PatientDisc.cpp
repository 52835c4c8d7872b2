// A disc with 2,000 slices: its images with their directory, and the encrypted archive of them.

#include "CtSlices.h"
#include "RunningViews.h"
#include "data/container/DataContainer.h"
#include "data/items/DicomDataFactory.h"
#include "export/ExportRun.h"
#include "export/discs/PatientMediumImageBuilder.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/Shutter.h"
#include "platform/DataFolder.h"

#include <QEventLoop>

#include <random>

namespace {

// Measures the two long steps of making a patient disc, each on 2,000 files: building the disc
// with its directory, and packing a folder into an encrypted archive. Both hand their work to Run,
// which starts it as an export and keeps an event loop going until the export says that it has
// ended. The signal is connected before the start, and what the work refers to stays alive because
// Run doesn't return earlier. Problems that the export reports turn the benchmark into a failure.
void Run(benchmark::State& state, const std::function<void(TExportRun&)>& work)
{
    TExportRun run;
    QEventLoop loop;
    QObject::connect(&run, &TExportRun::Ended, &loop, &QEventLoop::quit);
    run.Start(2 * kSlices, [&] { work(run); });
    loop.exec();
    if (!run.DescribeProblems().isEmpty())
        state.SkipWithError(qPrintable(run.DescribeProblems()));
}

void BuildDisc(benchmark::State& state)
{
    const QTemporaryDir folder;
    std::vector<ImageToExport> images;
    // WriteSlices names its files 0.dcm to 999.dcm, so two sets need two folders.
    for (const QString& part : {QStringLiteral("a"), QStringLiteral("b")}) {
        QDir(folder.path()).mkdir(part);
        const QStringList files = WriteSlices(folder.filePath(part));
        // The UID must be the one WriteSlices put into the file, with 250 slices to a series: file
        // 600 is 1.2.3.2.600.
        for (int i = 0; i < kSlices; ++i)
            images.push_back({files[i], QStringLiteral("1.2.3.%1.%2").arg(i / 250).arg(i)});
    }
    const TPatientMediumImageBuilder builder(TPatientMediumOptions{ExportProfiles().DicomPairC.Selected()});
    for (auto _ : state)
        Run(state,
            [&](TExportRun& run) { builder.Build(run, images, folder.filePath(QStringLiteral("disc"))); });
}
// One pass, as the disc folder is new just for the first.
BENCHMARK(BuildDisc)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

// Noise keeps the archiver busy, as that of real slices does.
void EncryptDisc(benchmark::State& state)
{
    const QTemporaryDir folder;
    QDir(folder.path()).mkdir(QStringLiteral("disc"));
    QByteArray pixels(512 * 512 * 2, '\4');
    std::minstd_rand random;
    // The low byte gets a sum from 0 to 62 and the high byte stays 4, so the samples lie between
    // 1024 and 1086. The generator has its default seed and gives the same noise in each run.
    for (qsizetype i = 0; i < pixels.size(); i += 2)
        pixels[i] = static_cast<char>(random() % 32 + random() % 32);
    for (int i = 0; i < 2 * kSlices; ++i) {
        QFile file(folder.filePath(QStringLiteral("disc/%1").arg(i)));
        if (!file.open(QFile::WriteOnly) || file.write(pixels) != pixels.size())
            return state.SkipWithError("no space");
        // A shift by 7919 samples makes the next file different without new random numbers. The
        // shift is even in bytes, which keeps low and high bytes in their places, and odd in
        // samples, so no position repeats among the 2,000 files.
        std::ranges::rotate(pixels, pixels.begin() + 2 * 7919);
    }
    for (auto _ : state)
        Run(state, [&](TExportRun& run) {
            // The archive lies beside the packed folder, not in it, so it can't become part of
            // itself.
            PackMediumFolder(run, folder.filePath(QStringLiteral("disc")), {},
                folder.filePath(QStringLiteral("Data.zip")), QStringLiteral("secret"));
        });
}
BENCHMARK(EncryptDisc)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();

}

int main(int argc, char* argv[])
{
    // The parameter is a plain function pointer, so this lambda can't capture anything.
    // MeasureViews calls it before it initializes the services, which lets these take part.
    return MeasureViews(argc, argv, [](TPluginServices& services) {
        services.Register<IApplication>(std::make_shared<TestApplication>(GetExeDir()));
        RegisterDicomDataFactory();
        services.Register<IFilter>(std::make_shared<TShutterFilter>());
        services.Register<IFilter>(std::make_shared<TMeasurementsFilter>());
        services.Register<IDataContainer2>(std::make_shared<TDataContainer2>());
    });
}
