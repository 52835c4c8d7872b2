// CT slices of an old study leave the picture folder: to an online archive, and to a disc.
#include "CtSlices.h"
#include "database/archive/ArchiveErrors.h"
#include "database/archive/DiscArchive.h"
#include "database/archive/OnlineArchive.h"
#include "database/store/FoundImages.h"

#include <QApplication>

#include <random>

namespace {

constexpr int kImages = 2000;

// Smooth shapes under the noise of a scanner: how well they compress counts.
QByteArray SlicePixels()
{
    std::minstd_rand random;
    std::normal_distribution<double> noise(0, 12);
    std::vector<std::int16_t> pixels;
    for (int y = 0; y < 512; ++y)
        for (int x = 0; x < 512; ++x) {
            // The body is an ellipse with a half width of 230 and a half height of 230 / 1.4,
            // about 164. At x = 256, row 100 gives 218.4 and is inside, row 90 gives 232.4 and
            // stays 0.
            const bool isBody = std::hypot(x - 256, (y - 256) * 1.4) < 230;
            pixels.push_back(isBody ? static_cast<std::int16_t>(1040 + x / 16 + noise(random)) : 0);
        }
    return QByteArray(reinterpret_cast<const char*>(pixels.data()), 512 * 512 * 2);
}

void StoreOldStudy(EmptyStore& database)
{
    const QTemporaryDir sources;
    const QString file = sources.filePath("slice.dcm");
    const auto store = database.store->OpenStore(database.application->GetDatabaseFile());
    TDicomObject slice;
    DescribeSlice(slice, 16);
    TDataset& data = slice.Data();
    data.SetString(tag::StudyDate, "20100203");
    data.SetString(tag::SeriesInstanceUID, "1.2.3.4");
    data.Put(TElement::CreateFromData(tag::PixelData, SlicePixels(), VR::OW));
    // One object and one file serve for all images, so Store has to be done with the file when it
    // returns. Only the SOP instance UID changes, which keeps the images apart within one series.
    for (int i = 0; i < kImages; ++i) {
        data.SetString(tag::SOPInstanceUID, QStringLiteral("1.2.3.4.%1").arg(i));
        slice.SaveToFile(file);
        store->Store(file);
    }
    ::sync();
}

// Stops the run when the disc could be written.
class UntilWritten : public IArchiveProgress
{
public:
    void JobStarted(const ArchiveJob&) override { }
    void ShowStatus(const QString& text) override
    {
        // The exact text decides: with a different status the run simply goes on and is timed
        // further.
        if (text == "#12056")
            stop.request_stop();
    }
    void ShowProgress(qint64, qint64) override { }

    std::stop_source stop;
};

}

static void MoveToOnlineArchive(benchmark::State& state)
{
    EmptyStore database;
    StoreOldStudy(database);
    const TOnlineArchive archive{"Large", database.folder.filePath("large/")};
    OnlineArchiveConfig().Archives = std::vector{archive};
    for (auto _ : state)
        if (RunOnlineArchive({.database = GetCurrentDatabase(), .archive = archive}, {}).moved != kImages)
            state.SkipWithError("images stayed behind");
    state.SetItemsProcessed(kImages);
}
// One iteration only, because the first one takes the images out of the folder and a second would
// find none to move.
BENCHMARK(MoveToOnlineArchive)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

static void PutDiscTogether(benchmark::State& state)
{
    EmptyStore database;
    StoreOldStudy(database);
    // The pixels come to 2000 * 512 KB = 1000 MB before compression, so they fit on one medium of
    // this size.
    const DiscArchiveTask task{.database = GetCurrentDatabase(),
        .archiveMainDir = database.folder.filePath("Archive/"),
        .mediaSizeInMB = 4480,
        .confirmLevel = 0};
    for (auto _ : state) {
        UntilWritten progress;
        try {
            // The stop token ends the run with EArchiveCanceled, which is the expected way out
            // here; other exceptions are not caught.
            RunDiscArchive(task, progress, progress.stop.get_token());
        } catch (const EArchiveCanceled&) {
        }
    }
    state.SetItemsProcessed(kImages);
}
BENCHMARK(PutDiscTogether)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);

int main(int argc, char* argv[])
{
    const QTemporaryDir dataFolder;
    // Both variables are set before QApplication exists, as Qt picks its platform plugin in that
    // constructor. The folder is declared first and so is removed last.
    qputenv("KORVU_DATA", dataFolder.path().toUtf8());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
