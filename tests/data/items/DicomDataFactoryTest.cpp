/*
 * Makes items from DICOM files and compares what they tell with what pydicom reads, so Python with
 * pydicom has to be at hand. The script and Describe each turn a file into one line of fields, and
 * the lines have to be equal. The other tests cover dose reports, the links within a DICOMDIR and
 * the rule that a file in the temporary folder is deleted with the last item that reads it. That
 * folder is the one the registered IApplication names.
 */
#include "data/items/DicomDataFactory.h"

#include "data/items/DicomDirectory.h"
#include "data/items/DicomItems.h"
#include "foundation/dicom/DicomObject.h"
#include "interfaces/Application.h"
#include "support/HeaderFacts.h"
#include "support/ScopedService.h"
#include "support/TestFiles.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// What pydicom knows of each file, a line a file.
constexpr char kDescribeFiles[] = R"(
import sys, numpy, pydicom
reports = ('88.11', '88.22', '88.33', '88.50', '88.59', '104.1')
def geometry(ds):
    position = fact(ds, 0, 'ImagePositionPatient', None)
    axes = fact(ds, 0, 'ImageOrientationPatient', None)
    if not position or not axes: return 0.0
    normal = numpy.cross([float(v) for v in axes[:3]], [float(v) for v in axes[3:]])
    return float(numpy.dot([float(v) for v in position], normal / numpy.linalg.norm(normal)))
for name in sys.argv[1:]:
    try: ds = pydicom.dcmread(name, force=True)
    except Exception: ds = pydicom.Dataset()
    text = lambda key: str('' if ds.get(key) is None else ds.get(key)).strip()
    frames = text('NumberOfFrames')
    if 'PixelData' in ds:
        spacing = fact(ds, 0, 'PixelSpacing', None) or fact(ds, 0, 'ImagerPixelSpacing', None) or [0, 0]
        facts = ['image', ds.get('Modality') or '', '%dx%d' % (ds.get('Columns', 0), ds.get('Rows', 0)), max(1, int(frames)) if frames.isdigit() else 1,
            '%g/%g' % (spacing[1], spacing[0]), text('StudyDate').replace('.', ''), text('SeriesNumber'), '%.3f' % (geometry(ds) + 0.0)]
    elif 'DirectoryRecordSequence' in ds: facts = ['directory']
    elif text('SOPClassUID').endswith(reports): facts = ['document']
    else:
        print('nothing'); continue
    print('|'.join(str(f) for f in facts + [text('PatientName'), text('PatientID'), text('StudyInstanceUID'),
        text('SeriesInstanceUID'), text('SOPInstanceUID')]))
)";

// Has to give the same fields in the same order and format as the script above, since the lines
// are compared as text.
QString Describe(const std::shared_ptr<IDataItem>& item)
{
    if (!item)
        return QStringLiteral("nothing");
    QStringList facts;
    QString seriesUID = item->GetSeriesInstanceUID();
    if (const auto image = Supports<IImageItem>(item)) {
        // Adding 0.0 turns a position of -0.0 into 0.0, so it prints as "0.000" here as in the
        // script. PixelSpacing lists the row spacing first, which is why the script puts its
        // second value in front to match X/Y.
        facts << "image" << image->GetModality()
              << QStringLiteral("%1x%2").arg(image->GetWidth()).arg(image->GetHeight())
              << QString::number(image->GetFrameCount())
              << QStringLiteral("%1/%2").arg(image->GetPixelSpacingX(0)).arg(image->GetPixelSpacingY(0))
              << image->GetStudyDate().toString("yyyyMMdd") << image->GetSeriesNumber()
              << QString::number(Supports<IImageItemEx>(item)->GetSlicePosition(0) + 0.0, 'f', 3);
        // The item's series UID may have something appended to the stored one. pydicom knows just
        // the stored UID, so that one goes into the line.
        EXPECT_TRUE(seriesUID.startsWith(image->GetStoredSeriesInstanceUID()));
        seriesUID = image->GetStoredSeriesInstanceUID();
    } else {
        // What is no image has to bring a small picture of its own.
        EXPECT_FALSE(Supports<ISmallPic>(item)->IsEmpty());
        facts << (IsDicomDirectory(*Supports<IDatasetObject>(item)->GetDatasetObject()) ? "directory"
                                                                                        : "document");
    }
    facts << item->GetPatientName() << item->GetPatientID() << item->GetStudyInstanceUID() << seriesUID
          << item->GetSOPInstanceUID();
    return facts.join('|');
}

// Names just a temporary folder; the other paths are empty.
class TestFolders : public IApplication
{
public:
    explicit TestFolders(const QString& temporary)
        : m_temporary(temporary)
    {
    }
    QString GetServiceName() const override { return QStringLiteral("Test folders"); }
    QString GetMainDir() const override { return {}; }
    QString GetConfigDir() const override { return {}; }
    QString GetCriticalImagesDir() const override { return {}; }
    QString GetTempDir() const override { return m_temporary; }
    QString GetOfflineCacheDir() const override { return {}; }
    QString GetDatabaseFile() const override { return {}; }
    QString GetPicDir() const override { return {}; }
    QString GetSmallPicDir() const override { return {}; }

private:
    QString m_temporary;
};

}

TEST(DicomDataFactory, RealFilesTellWhatPydicomReads)
{
    const QStringList files = PydicomFiles() + SampleFiles();
    // kPythonFact comes first, as the script calls fact() without defining it.
    const QStringList expected =
        QString::fromUtf8(RunPython(QLatin1String(kPythonFact) + kDescribeFiles, files)).split('\n');
    TDicomDataFactory factory;
    // The script prints one line per file, "nothing" for what it can't use, so line i belongs to
    // file i.
    for (qsizetype i = 0; i < files.size(); ++i) {
        std::shared_ptr<IDataItem> item;
        try {
            item = factory.CreateItem({.fileName = files[i]});
        } catch (const Exception&) {
            // Counts as nothing, as it does for the loader.
        }
        EXPECT_EQ(Describe(item).toStdString(), expected[i].toStdString()) << qPrintable(files[i]);
    }
}

// A scanner adds one to each study.
TEST(DicomDataFactory, TakesDoseReports)
{
    const QTemporaryDir folder;
    TDicomObject object;
    object.LoadFromFile(PydicomFile("test-SR.dcm"));
    // Turns a plain structured report into a dose report by its SOP class alone.
    object.Data().SetString(tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.88.67");
    object.SaveToFile(folder.filePath("dose"));
    EXPECT_TRUE(TDicomDataFactory().CreateItem({.fileName = folder.filePath("dose")}));
}

TEST(DicomDataFactory, LinksOfADirectoryLeadToItsRecords)
{
    const auto item = TDicomDataFactory().CreateItem({.fileName = PydicomFile("dicomdirtests/DICOMDIR")});
    ASSERT_TRUE(item);
    TDataset& directory = *Supports<IDatasetObject>(item)->GetDatasetObject();
    const TSequence& records = *directory.GetSequence(tag::DirectoryRecordSequence);

    std::set<int> reached;
    // Walks the tree with a stack, from the first root record to each one's next neighbour and
    // first child.
    std::vector<int> waiting{
        GetDirectoryLink(directory, tag::OffsetOfTheFirstDirectoryRecordOfTheRootDirectoryEntity)};
    while (!waiting.empty()) {
        const int index = waiting.back();
        waiting.pop_back();
        // A negative link ends a branch. A record met before is skipped, so links in a circle
        // can't keep the loop running.
        if (index < 0 || !reached.insert(index).second)
            continue;
        for (const DicomTag link :
            {tag::OffsetOfTheNextDirectoryRecord, tag::OffsetOfReferencedLowerLevelDirectoryEntity})
            waiting.push_back(GetDirectoryLink(records.GetItem(index), link));
    }
    // Equal counts mean that no record is cut off from the root.
    EXPECT_EQ(static_cast<int>(reached.size()), records.GetCount());
}

TEST(DicomItems, OnlyFilesInTheTemporaryFolderGoWithTheirItem)
{
    const QTemporaryDir folder;
    struct Case
    {
        const char* name;
        const char* temporaryFolder;
        const char* file;
        bool stays;
    };
    // A file goes when its resolved path lies in the temporary folder or below. "Template" shares
    // the letters of "Temp" but is another folder, and "Temp/../other" ends up outside.
    const Case kCases[] = {
        {"in the folder", "Temp", "Temp/a.dcm", false},
        {"below it", "Temp/", "Temp/sub/a.dcm", false},
        {"beside it", "Temp", "Template/a.dcm", true},
        {"spelled in another case", "Temp", "temp/a.dcm", true},
        {"reached by a way around", "Temp", "Temp/../other/a.dcm", true},
        {"no temporary folder", "", "Temp/a.dcm", true},
        {"one that doesn't exist", "none", "Temp/a.dcm", true},
    };
    for (const Case& c : kCases) {
        const QString file = folder.filePath(c.file);
        QDir().mkpath(folder.filePath("Temp"));
        // QFile::copy neither makes folders nor overwrites, hence this call and the removal at the
        // end of the loop.
        QDir().mkpath(QFileInfo(file).path());
        ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), file)) << c.name;
        // An empty name has to stay empty, as filePath("") would name the folder around Temp and
        // take in the file.
        const QString temporary = *c.temporaryFolder ? folder.filePath(c.temporaryFolder) : QString();
        const ScopedService<IApplication> folders(std::make_shared<TestFolders>(temporary));
        // Resetting the pointer lets go of the item at once, so the file can be checked on the
        // next line.
        TDicomDataFactory().CreateItem({.fileName = file}).reset();
        EXPECT_EQ(QFile::exists(file), c.stays) << c.name;
        QFile::remove(file);
    }
}

// The same image is asked for twice: one of the two items goes at once, the other one still reads its frames.
TEST(DicomItems, ATemporaryFileStaysForTheLastItemThatReadsIt)
{
    const QTemporaryDir folder;
    const ScopedService<IApplication> folders(std::make_shared<TestFolders>(folder.path()));
    const QString file = folder.filePath("a.dcm");
    ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), file));
    TDicomDataFactory factory;
    auto shown = factory.CreateItem({.fileName = file});
    // Two items now share one path; dropping this one must leave the file to the other.
    factory.CreateItem({.fileName = file}).reset();
    EXPECT_TRUE(QFile::exists(file));
    shown.reset();
    EXPECT_FALSE(QFile::exists(file));
}
