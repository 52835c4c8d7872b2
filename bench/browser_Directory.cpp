// A disc with one large series is listed and unfolded on the screen.
#include "browser/list/DataSelector.h"
#include "browser/sources/DicomDirSource.h"
#include "data/items/DicomDirectory.h"
#include "foundation/dicom/DicomObject.h"
#include "platform/DataFolder.h"

#include <QApplication>
#include <QTemporaryDir>
#include <QTreeView>

#include <benchmark/benchmark.h>

namespace {

// Writes a DICOMDIR with one patient, study and series and 20,000 images, then measures how long a
// browser takes to show it. DiscList owns the disc's folder, the browser and a reference to its
// tree; its List and Unfold return after the search has ended and the tree is painted, so a caller
// can time them directly. ListDisc times the reading of the disc, UnfoldSeries just the opening of
// the series. Both check the number of rows afterwards, since a list that lost rows would look
// fast.
constexpr int kImages = 20000;

void AddRecord(
    TSequence& records, const char* type, std::initializer_list<std::pair<DicomTag, QString>> values)
{
    TDataset& record = records.Add();
    // In a DICOMDIR these two offsets link a record to its next neighbour and to its first child,
    // and zero means that there is none. So the links say nothing about the hierarchy here.
    record.SetInt(tag::OffsetOfTheNextDirectoryRecord, 0);
    record.SetInt(tag::OffsetOfReferencedLowerLevelDirectoryEntity, 0);
    record.SetString(tag::DirectoryRecordType, QString::fromLatin1(type));
    for (const auto& [tag, value] : values)
        record.SetString(tag, value);
}

// Its records tell by their order what belongs together.
void WriteDirectory(const QString& file)
{
    TDicomObject directory;
    TSequence& records = directory.Data().MakeSequence(tag::DirectoryRecordSequence);
    // Patient, study and series must come in this order before the images, as a record belongs to
    // the nearest higher one before it.
    AddRecord(records, "PATIENT", {{tag::PatientName, "Doe^John"}, {tag::PatientID, "1"}});
    AddRecord(records, "STUDY", {{tag::StudyInstanceUID, "1.2"}, {tag::StudyDate, "20240131"}});
    AddRecord(records, "SERIES", {{tag::SeriesInstanceUID, "1.2.3"}, {tag::Modality, "CT"}});
    // The instance numbers run against the order of the records: the first image has 20000 and the
    // last has 1. Sorting by number therefore has to turn the whole list round.
    for (int i = 0; i < kImages; ++i)
        AddRecord(records, "IMAGE",
            {{tag::ReferencedFileID, QStringLiteral("DICOM\\SERIES1\\IM%1").arg(i)},
                {tag::ReferencedSOPClassUIDInFile, "1.2.840.10008.5.1.4.1.1.2"},
                {tag::ReferencedSOPInstanceUIDInFile, QStringLiteral("1.2.3.%1").arg(i)},
                {tag::ReferencedTransferSyntaxUIDInFile, "1.2.840.10008.1.2.1"},
                {tag::InstanceNumber, QString::number(kImages - i)},
                {tag::ImageType, "ORIGINAL\\PRIMARY\\AXIAL"}});
    directory.SaveToFileAs(file, QStringLiteral("1.2.840.10008.1.2.1"));
}

// A visible browser over a disc of its own. The members are built in the order of their
// declaration, so the browser exists when its tree is looked up in it.
class DiscList
{
public:
    DiscList()
        : m_browser(QStringLiteral("Disc"), BrowserID::None, Layout())
        , m_tree(*m_browser.findChild<QTreeView*>())
    {
        WriteDirectory(m_folder.filePath(QStringLiteral("DICOMDIR")));
        // A fixed size keeps the painted area the same in each run.
        m_browser.resize(1280, 800);
        m_browser.show();
    }
    // With a source that hasn't read the disc yet.
    void List()
    {
        m_browser.SetSource(std::make_shared<TDicomDirSource>(m_folder.path()));
        m_browser.Query();
        Finish();
    }
    void Unfold(const QModelIndex& row)
    {
        m_tree.expand(row);
        Finish();
    }
    // Without a parent this is the top row, the study; First(First()) is the series below it.
    QModelIndex First(const QModelIndex& parent = {}) const { return m_tree.model()->index(0, 0, parent); }
    int CountBelow(const QModelIndex& row) const { return m_tree.model()->rowCount(row); }

private:
    // Static, because the constructor calls it before any member exists.
    static BrowserLayout Layout()
    {
        BrowserLayout layout;
        layout.headers = DirectoryColumns();
        return layout;
    }
    void Finish()
    {
        // The thread sleeps between events instead of spinning while the search goes on.
        while (m_browser.GetRows().IsSearching())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        // repaint() draws at once, where update() would leave the drawing to a later event and
        // outside of the measured time.
        m_tree.viewport()->repaint();
    }

    QTemporaryDir m_folder;
    TDataSelector m_browser;
    QTreeView& m_tree;
};

void ListDisc(benchmark::State& state)
{
    DiscList list;
    for (auto _ : state)
        list.List();
    if (list.CountBelow({}) != 1)
        state.SkipWithError("the study is missing");
}
BENCHMARK(ListDisc)->Unit(benchmark::kMillisecond)->UseRealTime();

void UnfoldSeries(benchmark::State& state)
{
    DiscList list;
    for (auto _ : state) {
        // The disc is listed anew in each pass, so that the series is folded and its images have
        // to be fetched again. This and the opening of the study stay out of the time.
        state.PauseTiming();
        list.List();
        list.Unfold(list.First());
        state.ResumeTiming();
        list.Unfold(list.First(list.First()));
    }
    // The path leads from the study to the series, whose rows are the images.
    if (list.CountBelow(list.First(list.First())) != kImages)
        state.SkipWithError("images are missing");
}
BENCHMARK(UnfoldSeries)->Unit(benchmark::kMillisecond)->UseRealTime();

}

int main(int argc, char* argv[])
{
    const QApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
