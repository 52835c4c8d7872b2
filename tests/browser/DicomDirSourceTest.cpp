/*
 * Lists and loads from folders with a DICOMDIR and checks the listing against what pydicom reads
 * from the same directories. Disc gives a test its own folder, whose directory can be swapped,
 * damaged or rewritten. Listing goes level by level: a row that was found joins the rows above it
 * in the request for the next level. For moves, a fake container is registered as the service, so
 * that queued items can be inspected instead of loaded. The keys of a move come from an earlier
 * listing, and Move throws if the directory has changed since.
 */
#include "browser/sources/DicomDirSource.h"
#include "browser/rows/Columns.h"
#include "data/container/DataContainer.h"
#include "data/container/LoadActions.h"
#include "data/items/DicomDataFactory.h"
#include "data/items/DicomDirectory.h"
#include "export/DicomDir.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Messages.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>

#include <gtest/gtest.h>

namespace {

QString DiscFolder()
{
    return PydicomFile("dicomdirtests");
}

// A copy of the disc, whose directory may be another one.
class Disc
{
public:
    explicit Disc(const QString& directory = "DICOMDIR")
    {
        const QDir source(DiscFolder());
        // The image folders are only linked, so writing into them would change the shared test
        // data. The directory itself is a real copy.
        for (const char* folder : {"77654033", "98892001", "98892003"})
            QFile::link(source.filePath(folder), File(folder));
        Put(directory);
    }
    void Put(const QString& directory) const
    {
        // QFile::copy doesn't overwrite, so the old directory has to go first. The copy also takes
        // over the permissions of its source, which may be read-only, while some tests write to
        // it.
        QFile::remove(File("DICOMDIR"));
        ASSERT_TRUE(QFile::copy(QDir(DiscFolder()).filePath(directory), File("DICOMDIR")));
        QFile::setPermissions(File("DICOMDIR"), QFile::ReadOwner | QFile::WriteOwner);
    }
    QString File(const QString& name) const { return m_folder.filePath(name); }
    QString Folder() const { return m_folder.path(); }

private:
    QTemporaryDir m_folder;
};

// Asks for the level below the given rows: no rows mean the top level, two rows mean depth 2. The
// view must have a header at that depth, because the optional is dereferenced; List checks this
// before it descends.
FindRequest MakeRequest(TViewKind viewKind, std::vector<TQueryItems> above)
{
    FindRequest request;
    request.viewKind = viewKind;
    // The size has to be read before the rows are moved away.
    request.depth = static_cast<int>(above.size());
    request.rows = std::move(above);
    const THeaders headers = DirectoryColumns();
    for (const TTagItem& column : headers[*HeaderOfDepth(viewKind, request.depth)])
        request.columns.push_back({column.tag, column.vr, {}});
    return request;
}

FindRequest TopRequest(TViewKind viewKind)
{
    return MakeRequest(viewKind, {});
}

// Returns the requested columns with their values filled in, ready to serve as keys or as rows
// above. Rows that arrived before an EStreamError are kept; other exceptions pass through.
std::vector<TQueryItems> FindRows(TDicomSource& source, const FindRequest& request)
{
    std::vector<TQueryItems> rows;
    const auto add = [&](const FoundRow& found) {
        TQueryItems row = request.columns;
        // Values are matched to columns by position, so a source has to deliver them in the order
        // of the request.
        for (std::size_t i = 0; i < row.size(); ++i)
            row[i].value = found.values[i];
        rows.push_back(row);
    };
    try {
        source.Find(request, add, {});
    } catch (const EStreamError&) {
        // Of a damaged directory the rest was listed.
    }
    return rows;
}

// The texts of all rows, each below the one that it belongs to.
void List(TDicomSource& source, const FindRequest& request, QStringList& lines)
{
    for (const TQueryItems& row : FindRows(source, request)) {
        QStringList texts;
        // A row has only the columns of its level, so the absent tags are skipped. In the combined
        // view a top row yields the patient's name and the study's UID, in the order in which the
        // script prints them.
        for (const DicomTag tag :
            {tag::PatientName, tag::StudyInstanceUID, tag::SeriesInstanceUID, tag::ReferencedFileID})
            if (const QString text = ValueOf(row, tag); !text.isEmpty())
                texts << text;
        lines << QString(request.depth, ' ') + texts.join(' ');
        if (!HeaderOfDepth(request.viewKind, request.depth + 1))
            continue;
        // A copy, since the following rows of this level need the same rows above them.
        std::vector<TQueryItems> above = request.rows;
        above.push_back(row);
        List(source, MakeRequest(request.viewKind, std::move(above)), lines);
    }
}

QStringList ListAll(const QString& folder, TViewKind viewKind)
{
    TDicomDirSource source(folder);
    QStringList lines;
    List(source, TopRequest(viewKind), lines);
    return lines;
}

// The same of another reader, which follows the offsets.
constexpr char kListing[] = R"(
import sys, warnings
import pydicom
warnings.simplefilter('ignore')
combined = sys.argv[1] == '0'
def chain(offset):
    while offset:
        yield records[offset]
        offset = records[offset][0x0004, 0x1400].value if (0x0004, 0x1400) in records[offset] else 0
def below(r):
    return chain(r[0x0004, 0x1420].value if (0x0004, 0x1420) in r else 0)
def walk(r, depth):
    t = r.DirectoryRecordType
    text = {'PATIENT': lambda: str(r.PatientName), 'STUDY': lambda: r.StudyInstanceUID,
            'SERIES': lambda: r.SeriesInstanceUID, 'IMAGE': lambda: '\\'.join(r.ReferencedFileID)}[t]()
    print(' ' * depth + text)
    for lower in below(r):
        walk(lower, depth + 1)
for name in sys.argv[2:]:
    ds = pydicom.dcmread(name)
    records = {r.seq_item_tell: r for r in ds.DirectoryRecordSequence}
    for patient in chain(ds[0x0004, 0x1200].value):
        if not combined:
            walk(patient, 0)
            continue
        for study in below(patient):
            print(patient.PatientName, study.StudyInstanceUID)
            for series in below(study):
                walk(series, 1)
)";

// Counts the lines indented by exactly this depth: at depth 1 a line with one leading space
// counts, one with two doesn't. A row without texts still counts, as its line keeps the
// indentation.
int CountDepth(const QStringList& lines, int depth)
{
    return static_cast<int>(std::ranges::count_if(lines, [&](const QString& line) {
        return line.startsWith(QString(depth, ' ')) && !line.startsWith(QString(depth + 1, ' '));
    }));
}

// Keeps what Load receives, in order, and reads no file. The other calls do nothing or report that
// nothing was loaded.
class FakeLoader : public IDataLoader
{
public:
    void Load(const LoadItem& item) override { items.push_back(item); }
    void LoadFirst(const std::vector<LoadItem>&) override { }
    TAcquisitionStatus LoadNow(const LoadItem&) override { return TAcquisitionStatus::acqUnloaded; }
    std::shared_ptr<IDataItem> CreateDataItem(const QString&) override { return nullptr; }
    void LoadPixels(const std::shared_ptr<IImageItem>&, int) override { }
    void ClearQueue() override { }
    void ClearPixelQueue() override { }
    void CancelAll() override { }
    void Shutdown() override { }
    void SetOnItemLoaded(std::function<void(const LoadItem&, const std::shared_ptr<IDataItem>&)>) override { }

    std::vector<LoadItem> items;
};

class FakeContainer : public TDataContainer2
{
public:
    IDataLoader& GetDataLoader() override { return loader; }
    FakeLoader loader;
};

class DirectoryMove : public testing::Test
{
protected:
    // Takes the keys from a fresh listing, so the request belongs to the directory that is on the
    // disc at this moment. A study beyond the last row makes at() throw.
    MoveRequest RequestFor(TDicomSource& source, int study = 0) const
    {
        MoveRequest request;
        request.keys = FindRows(source, TopRequest(vkPatientStudyView)).at(study);
        return request;
    }
    QStringList Loaded(const Disc& disc) const
    {
        QStringList names;
        for (const LoadItem& item : m_container->loader.items)
            names << item.fileName.mid(disc.Folder().size() + 1);
        return names;
    }

    std::shared_ptr<FakeContainer> m_container = std::make_shared<FakeContainer>();
    // Must be declared after m_container, from which it is initialized.
    ScopedService<IDataContainer2> m_service{m_container};
    std::function<void(const MoveCounts&)> m_notify = [](const MoveCounts&) {};
};

}

TEST(DicomDirSource, ListsWhatPydicomReads)
{
    for (const TViewKind viewKind : {vkPatientStudyView, vkPatientView}) {
        QStringList lines;
        // The script compares this argument with '0' to put patient and study on one line, as the
        // combined view does.
        QStringList arguments(QString::number(viewKind));
        for (const char* name :
            {"DICOMDIR", "DICOMDIR-bigEnd", "DICOMDIR-implicit", "DICOMDIR-reordered", "DICOMDIR-nooffset"}) {
            arguments << QDir(DiscFolder()).filePath(name);
            // The temporary Disc lives until the end of the statement, so its folder is still
            // there while ListAll reads it.
            lines << ListAll(Disc(name).Folder(), viewKind);
        }
        EXPECT_EQ(lines.join('\n').toStdString(), RunPython(kListing, arguments).trimmed().toStdString());
        // Two empty listings would be equal too, so the rows are counted: each of the five
        // directories has 2 patients and 6 studies, which makes 10 or 30 top rows.
        EXPECT_EQ(CountDepth(lines, 0), 5 * (viewKind == vkPatientView ? 2 : 6));
    }
}

TEST(DicomDirSource, ListsTheDirectoriesOfOurDiscs)
{
    const Disc disc;
    QStringList before = ListAll(disc.Folder(), vkPatientView);
    TStoreImages files;
    // The image folders of a Disc are links, so without FollowSymlinks the walk would find no
    // images.
    QDirIterator walk(
        disc.Folder(), QDir::Files, QDirIterator::Subdirectories | QDirIterator::FollowSymlinks);
    while (walk.hasNext())
        if (const QString file = walk.next(); !file.endsWith("DICOMDIR"))
            files.AddFile(file);
    EXPECT_EQ(WriteDicomDir(files, disc.Folder()).unreadableFiles, QStringList());
    QStringList after = ListAll(disc.Folder(), vkPatientView);
    // The new directory may hold its records in another order, so only the rows are compared.
    before.sort();
    after.sort();
    EXPECT_EQ(after, before);
}

TEST(DicomDirSource, ListsDamagedDirectories)
{
    // Of patients whose records are damaged all else is there.
    const QStringList nameless = ListAll(Disc("DICOMDIR-nopatient").Folder(), vkPatientView);
    // The counts are those of patients, studies, series and images: a patient without a name still
    // keeps its place and all that is below it.
    for (const auto& [depth, count] : {std::pair(0, 2), {1, 6}, {2, 13}, {3, 31}})
        EXPECT_EQ(CountDepth(nameless, depth), count) << depth;
    EXPECT_FALSE(nameless.join(' ').contains("Doe"));

    // Without links the order of the records tells what belongs together.
    const Disc disc;
    const QStringList whole = ListAll(disc.Folder(), vkPatientView);
    TDicomObject directory;
    directory.LoadFromFile(disc.File("DICOMDIR"));
    for (const auto& record : *directory.Data().GetSequence(tag::DirectoryRecordSequence))
        for (const DicomTag link :
            {tag::OffsetOfTheNextDirectoryRecord, tag::OffsetOfReferencedLowerLevelDirectoryEntity})
            record->SetInt(link, 0);
    directory.Data().SetInt(tag::OffsetOfTheFirstDirectoryRecordOfTheRootDirectoryEntity, 0);
    directory.SaveToFile(disc.File("DICOMDIR"));
    EXPECT_EQ(ListAll(disc.Folder(), vkPatientView).join('\n').toStdString(), whole.join('\n').toStdString());

    // What was cut off is missed, the rest is shown.
    QFile file(disc.File("DICOMDIR"));
    ASSERT_TRUE(file.resize(file.size() / 2));
    TDicomDirSource source(disc.Folder());
    int count = 0;
    // Rows reach the callback before the exception is thrown, so a caller can show them and still
    // learn that the directory is incomplete.
    EXPECT_THROW(source.Find(TopRequest(vkPatientView), [&](const FoundRow&) { ++count; }, {}), EStreamError);
    EXPECT_GT(count, 0);

    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("This is no directory.") > 0);
    file.close();
    // The same source as before the file was overwritten: Find has to read the directory anew.
    EXPECT_THROW(source.Find(TopRequest(vkPatientView), [](const FoundRow&) {}, {}), Exception);

    ASSERT_TRUE(file.remove());
    // The path of the directory file serves as well as its folder. Creating the source doesn't
    // fail without a disc, only Find does, and the same object works once the disc is there.
    TDicomDirSource early(disc.File("DICOMDIR"));
    EXPECT_THROW(early.Find(TopRequest(vkPatientView), [](const FoundRow&) {}, {}), EInOutError);
    disc.Put("DICOMDIR"); // the disc comes
    EXPECT_EQ(FindRows(early, TopRequest(vkPatientView)).size(), 2u);
}

TEST_F(DirectoryMove, LoadsTheFilesOfARow)
{
    const Disc disc;
    TDicomDirSource source(disc.Folder());
    MoveRequest request = RequestFor(source);
    source.Move(request, m_notify, {});
    EXPECT_EQ(Loaded(disc), (QStringList{"77654033/CR1/6154", "77654033/CR2/6247", "77654033/CR3/6278"}));
    for (const LoadItem& item : m_container->loader.items) {
        EXPECT_EQ(item.options, DataItemOptions(DataItemOption::FromMedium))
            << "else its file may be deleted";
        // Each item knows the size of the whole move: three series of one file make 3.
        EXPECT_EQ(item.action->GetExpectedCount(), 3);
    }

    // One series, from its thumbnail
    m_container->loader.items.clear();
    FindRequest series = TopRequest(vkPatientStudyView);
    std::shared_ptr<const TJPEGList> pictures;
    // Keeps the thumbnails of the first row that has any, which belong to the study requested
    // above.
    source.Find(series, [&](const FoundRow& row) { pictures = pictures ? pictures : row.thumbnails; }, {});
    ASSERT_EQ(pictures->size(), 3u);
    // The study's keys stay, and the record of the second picture narrows the move to its series,
    // hence CR2 alone.
    request.keys.push_back({kSeriesRecord, VR::SQ, pictures->at(1).record});
    source.Move(request, m_notify, {});
    EXPECT_EQ(Loaded(disc), QStringList("77654033/CR2/6247"));

    m_container->loader.items.clear();
    TDicomDirSource byNumber(disc.Folder(), true);
    byNumber.Move(RequestFor(byNumber, 5), m_notify, {});
    // With true as second argument the files aren't grouped by series: MR2 comes again after
    // MR700.
    EXPECT_EQ(Loaded(disc).first(4),
        (QStringList{"98892003/MR1/5641", "98892003/MR2/6935", "98892003/MR700/4558", "98892003/MR2/6605"}));
}

TEST_F(DirectoryMove, NeverTakesAnotherDiscForTheListedOne)
{
    const Disc disc;
    TDicomDirSource source(disc.Folder());
    const MoveRequest request = RequestFor(source);
    // Both directories have the same size, so comparing sizes wouldn't reveal the change.
    disc.Put("DICOMDIR-reordered"); // as large as the first
    EXPECT_THROW(source.Move(request, m_notify, {}), ESourceChanged);
    const MoveRequest ofTheNewDisc = RequestFor(source); // which was listed meanwhile
    // Listing the new disc doesn't make the old request valid again, so the request itself must
    // tell which directory it came from.
    EXPECT_THROW(source.Move(request, m_notify, {}), ESourceChanged);
    EXPECT_TRUE(m_container->loader.items.empty());

    // Files are read later, when another disc may have files of the same names.
    source.Move(ofTheNewDisc, m_notify, {});
    const ScopedService<IDataItemFactory> factory(std::make_shared<TDicomDataFactory>());
    TDataContainer2 container;
    // Item 0 with the file name of item 1 imitates another disc that has a different image under
    // the expected name. It must not be loaded, while the unchanged item 1 is, which brings the
    // patient count from 0 to 1.
    LoadItem item = m_container->loader.items.at(0);
    item.fileName = m_container->loader.items.at(1).fileName;
    container.GetDataLoader().LoadNow(item);
    EXPECT_EQ(container.GetPatientsList().GetCount(), 0);
    container.GetDataLoader().LoadNow(m_container->loader.items.at(1));
    EXPECT_EQ(container.GetPatientsList().GetCount(), 1);
}

TEST_F(DirectoryMove, AsksWhenFilesAreMissing)
{
    // A name may not lead out of the medium; case doesn't matter.
    const Disc disc;
    TDicomObject directory;
    directory.LoadFromFile(disc.File("DICOMDIR"));
    const TSequence& records = *directory.Data().GetSequence(tag::DirectoryRecordSequence);
    // The first name climbs out of the folder and back to a file that exists, and the third is an
    // absolute path: both must be refused. The second differs from the real name only in case and
    // is found.
    const QString names[] = {
        "..\\" + QDir(disc.Folder()).dirName() + "\\DICOMDIR", "77654033\\cr2\\6247", disc.File("DICOMDIR")};
    // Patient, study and series come first, then images and series alternate, so the three images
    // are records 3, 5 and 7.
    for (int i = 0; i < 3; ++i)
        records.GetItem(3 + 2 * i).SetString(tag::ReferencedFileID, names[i]);
    directory.SaveToFile(disc.File("DICOMDIR"));

    TDicomDirSource source(disc.Folder());
    const MoveRequest request = RequestFor(source);
    // The answers are used in turn: Cancel ends the first move before anything is queued, Ok lets
    // the second go on with the one file that was found.
    const TMessageAnswers answers{Answer::Cancel, Answer::Ok};
    EXPECT_THROW(source.Move(request, m_notify, {}), EMoveCancelled);
    EXPECT_TRUE(m_container->loader.items.empty());
    MoveCounts counts;
    source.Move(request, [&](const MoveCounts& news) { counts = news; }, {});
    EXPECT_EQ(Loaded(disc), QStringList("77654033/CR2/6247"));
    EXPECT_EQ(counts.failed, 2);
}
