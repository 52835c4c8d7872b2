/*
 * Exports stored images one by one and as a whole disc, and checks which leave with their pixels
 * unchanged, which leave with the drawings in them, and which are refused. Store puts a sample and
 * its drawings into the test's folder, Export writes the result to export.dcm, and IsCopy compares
 * that result with the source. The disc test runs the builder instead and has pydicom read what it
 * wrote. The last test drives the options dialog without exporting an image.
 */
#include "ExportFixture.h"

#include "data/codecs/FrameCodec.h"
#include "data/codecs/TransferSyntaxConverter.h"
#include "data/container/DataContainer.h"
#include "data/container/SeriesConnection.h"
#include "export/DicomOptionsDialog.h"
#include "export/ExportRun.h"
#include "export/ImageFiles.h"
#include "export/discs/PatientMediumImageBuilder.h"
#include "filters/measurements/SideMarker.h"
#include "foundation/services/Messages.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "support/TestApplication.h"
#include "support/WaitFor.h"
#include "viewer/views/CompanionFiles.h"
#include "viewer/views/StateFiles.h"

#include <QAbstractButton>
#include <QComboBox>

namespace {

// The base constructor has already run InitializeAll when this one registers its services. Export
// and IsCopy share the fixed path export.dcm, so IsCopy must follow the Export it is to judge.
class StoredImages : public ExportFixture
{
protected:
    StoredImages()
    {
        TPluginServices& services = TPluginServices::Instance();
        // The name "x" only serves to find the folder: path() drops it and leaves the directory of
        // the test files.
        services.Register<IApplication>(std::make_shared<TestApplication>(QFileInfo(files.Path("x")).path()));
        RegisterDicomDataFactory();
        services.Register<IDataContainer2>(std::make_shared<TDataContainer2>());
        services.Register(std::make_shared<TCompanionFiles>());
    }

    // A copy of one of pydicom's files, as a store names it, with what the user has drawn on it.
    ImageToExport Store(
        const char* source, const char* name, const std::vector<Graphic>& graphics = {}, int frames = 1)
    {
        const QString path = files.Path(name);
        QFile::copy(PydicomFile(source), path);
        if (frames > 1)
            Repeat(path, frames);
        // The view is dereferenced only when there are graphics, so damaged samples can be stored
        // as long as nothing is drawn on them.
        if (const auto view = Open(path); !graphics.empty()) {
            Draw(*view, graphics);
            // The first letter links the two files: drawings on I0000002.001 go into M0000002.001.
            SaveMeasurementsFile(view.get(), files.Path(QString(name).replace(0, 1, 'M')));
        }
        // The UID is read now, so a file put at this path later can be told from the one that was
        // chosen.
        return {path, UidOf(path)};
    }
    static void Repeat(const QString& path, int frames)
    {
        TDicomObject object;
        object.LoadFromFile(path, {.loadPixelData = true});
        // The file must have pixel data, since the result of Find is dereferenced unchecked. Data
        // and frame count have to grow together: with 2 frames the bytes are doubled and
        // NumberOfFrames becomes 2.
        TElement& pixels = *object.Data().Find(tag::PixelData);
        pixels.SetRawData(pixels.GetRawData().repeated(frames));
        object.Data().SetInt(tag::NumberOfFrames, frames);
        object.SaveToFile(path);
    }
    static QString UidOf(const QString& path)
    {
        TDicomObject object;
        object.LoadFromFile(path);
        return object.Data().GetString(tag::SOPInstanceUID);
    }
    // The note to the user, or what was raised.
    QString Export(const ImageToExport& image)
    {
        // The constructor stands inside the try as well, so a file refused on opening and one
        // refused on writing both give a text that starts with "failed". An empty text means
        // exported with nothing to tell.
        try {
            const TStoredImageFile file(image);
            name = file.GetName();
            return file.Export(series, {1, {}, {.includeMarkers = true}}, files.Path("export.dcm"));
        } catch (const Exception& error) {
            return "failed: " + error.Message();
        }
    }
    bool IsCopy(const ImageToExport& image) const
    {
        TDicomObject source;
        TDicomObject copy;
        source.LoadFromFile(image.fileName);
        copy.LoadFromFile(files.Path("export.dcm"));
        // Only the bytes of the first frame count for an image, so its other elements may differ.
        // Without pixel data the two files must match byte for byte.
        return source.Data().Find(tag::PixelData) ? copy.ReadFrameBytes(0) == source.ReadFrameBytes(0)
                                                  : files.Read("export.dcm") == files.Read(image.fileName);
    }

    TUidMapper series;
    QString name;
};

const Graphic kMarker{
    .kind = SideMarkerKind(), .label = QPointF(40, 40), .details = SideMarkerDetails(SideMarker::Right)};
const Graphic kShutter{.kind = ShutterKind(), .points = {{10, 10}, {30, 30}}};

}

TEST_F(StoredImages, LeaveAsTheyWereLastSeen)
{
    struct Case
    {
        const char* source;
        const char* stored;
        std::vector<Graphic> graphics;
        bool isCopy;
        bool hasNote;
    };
    // A marker changes the pixels of the CT image without a note, while the JPEG image keeps its
    // pixels and gives a note instead. With a shutter as well, the JPEG image's pixels do change,
    // but the note remains. Each row has its own stored name, so no row picks up the drawings of
    // another.
    const Case cases[] = {
        {"CT_small.dcm", "I0000001.001", {}, true, false},
        {"CT_small.dcm", "I0000002.001", {kMarker}, false, false},
        {"CT_small.dcm", "I0000003.001", {kShutter}, false, false},
        {"SC_rgb_jpeg_dcmtk.dcm", "I0000004.001", {}, true, false},
        {"SC_rgb_jpeg_dcmtk.dcm", "I0000005.001", {kMarker}, true, true},
        {"SC_rgb_jpeg_dcmtk.dcm", "I0000006.001", {kShutter, kMarker}, false, true},
        {"reportsi.dcm", "I0000007.001", {}, true, false},
    };
    for (const Case& test : cases) {
        const ImageToExport image = Store(test.source, test.stored, test.graphics);
        const QString note = Export(image);
        EXPECT_EQ(!note.isEmpty(), test.hasNote) << test.stored << qPrintable(note);
        // Needed besides the check above, because the text of a failure isn't empty either and
        // would pass for a note.
        EXPECT_FALSE(note.startsWith("failed")) << test.stored << qPrintable(note);
        EXPECT_EQ(IsCopy(image), test.isCopy) << test.stored;
    }
}

TEST_F(StoredImages, LeaveWithWhatIsDrawnWhileTheyAreOpen)
{
    const ImageToExport image = Store("CT_small.dcm", "I0000001.001");
    const auto container = FindService<IDataContainer2>();
    container->GetDataLoader().LoadNow({.fileName = image.fileName});
    const auto open = container->SelectInstances([](const TInstance&) { return true; });
    // Stops the test here, as front() on an empty list would be undefined.
    ASSERT_EQ(open.size(), 1);
    const auto view = CreateViewItem(open.front()->GetDataItem());
    Draw(*view, {kMarker});
    // Store was given no graphics, so the marker can reach the export only by way of this open
    // view.
    view->SaveState();
    EXPECT_EQ(Export(image), "");
    EXPECT_FALSE(IsCopy(image));
}

TEST_F(StoredImages, StayWhenTheyArentThoseThatWereChosen)
{
    const ImageToExport image = Store("CT_small.dcm", "I0000001.001");
    QFile::remove(image.fileName);
    EXPECT_TRUE(Export(image).startsWith("failed")) << "deleted";
    // QFile::copy doesn't overwrite, so this works only because the file was removed first. The
    // image still carries the UID of the CT file, which the MR file now at its path doesn't have.
    QFile::copy(PydicomFile("MR_small.dcm"), image.fileName);
    EXPECT_TRUE(Export(image).startsWith("failed")) << "replaced";
    EXPECT_TRUE(Export(Store("MR_truncated.dcm", "I0000003.001")).startsWith("failed")) << "damaged";
    EXPECT_FALSE(QFile::exists(files.Path("export.dcm")));
    // Set back by hand below. The checks in between are EXPECT, which carry on after a failure, so
    // that line is still reached.
    GUIConfig().LoadUserMeasurements = false;
    // Nobody can take this film's shutter for a part of its pixels.
    EXPECT_TRUE(Export(Store("MR_small.dcm", "I0000002.001", {kShutter}, 2)).startsWith("failed"));
    EXPECT_FALSE(QFile::exists(files.Path("export.dcm")));
    GUIConfig().LoadUserMeasurements = true;

    const ImageToExport archived = Store("CT_small.dcm", "I0000004.001");
    ConvertTransferSyntax(archived.fileName, archived.fileName, syntax::PrivateBzip);
    QByteArray content = files.Read("I0000004.001");
    // Overwrites 500 bytes in the middle with zeros and keeps the length, so the file's size
    // doesn't give the damage away.
    files.Write("I0000004.001", content.replace(content.size() / 2, 500, QByteArray(500, '\0')));
    // Something already stands at the target this time: a failed export must leave it untouched,
    // not merely create nothing.
    files.Write("export.dcm", "old");
    EXPECT_TRUE(Export(archived).startsWith("failed")) << "compressed, and damaged there";
    EXPECT_EQ(files.Read("export.dcm"), "old");
}

// Its name differs from the image's in the first letter, as that of the measurements does.
TEST_F(StoredImages, TakeNoShutterFromAnImageBesideThem)
{
    const ImageToExport image = Store("CT_small.dcm", "I0000001.dcm", {kShutter});
    const QByteArray shutter = files.Read("M0000001.dcm");
    // The file now begins as an image and ends with the saved shutter, so a plain search through
    // its bytes would still find one.
    files.Write("M0000001.dcm", files.Read("I0000001.dcm") + '\n' + shutter);
    // A shutter counts even with this off, as the refused film of two frames in the test above
    // shows.
    GUIConfig().LoadUserMeasurements = false;
    EXPECT_EQ(Export(image), "");
    GUIConfig().LoadUserMeasurements = true;
    EXPECT_TRUE(IsCopy(image));
}

TEST_F(StoredImages, GoOntoADiscOrAreNamed)
{
    // The order matters: the lines below damage images by index, and the names expected on the
    // disc follow it.
    std::vector<ImageToExport> images{
        Store("CT_small.dcm", "I0000001.001", {kMarker}),
        Store("SC_rgb_jpeg_dcmtk.dcm", "I0000002.001", {kMarker}), // stays as it was taken: that is named
        Store("MR_small_RLE.dcm", "I0000003.001"), Store("reportsi.dcm", "I0000004.001"),
        Store("ExplVR_LitEndNoMeta.dcm", "I0000005.001"),
        Store("test-SR.dcm", "I0000006.001"),  // without its header
        Store("MR_small.dcm", "I0000007.001"), // as archives compress it
        Store("MR_truncated.dcm", "I0000008.001"), Store("rtplan.dcm", "I0000009.001"), // deleted since
        Store("MR_small_RLE.dcm", "I0000010.001"),                                      // cut off
    };
    QFile::resize(images[9].fileName, QFileInfo(images[9].fileName).size() / 2);
    QFile report(images[5].fileName);
    ASSERT_TRUE(report.open(QFile::ReadWrite));
    const QByteArray content = report.readAll();
    // The length is given because the bytes contain zeros, at the first of which a plain C string
    // would end. They are the tag (0008,0005) in little endian, and what precedes it is cut off.
    const qsizetype start = content.indexOf(QByteArray("\x08\x00\x05\x00", 4));
    // readAll leaves the position at the old end, so without seek(0) the content would be written
    // behind a gap.
    ASSERT_TRUE(start > 0 && report.resize(0) && report.seek(0) && report.write(content.mid(start)) > 0);
    report.close();
    ConvertTransferSyntax(images[6].fileName, images[6].fileName, syntax::PrivateBzip);
    QFile::remove(images[8].fileName);

    const TMessageAnswers answers{Answer::Yes}; // they are of several patients
    TExportRun run;
    const TPatientMediumImageBuilder builder(TPatientMediumOptions{{3, {}, {.includeMarkers = true}, true}});
    // The job holds the images, the builder and the run by reference, so the test waits for its
    // end before it looks at the problems or the disc.
    run.Start(int(images.size()), [&] { builder.Build(run, images, files.Path("disc")); });
    ASSERT_TRUE(WaitFor([&] { return !run.IsRunning(); }));

    const QString problems = run.DescribeProblems();
    // The three file names are those of the truncated, the deleted and the cut off image.
    for (const char* name : {"Lestrade,G", "I0000008.001", "I0000009.001", "I0000010.001"})
        EXPECT_TRUE(problems.contains(name)) << name << qPrintable(problems);
    // The disc counts from 0, so this belongs to I0000001, the second image, whose marker couldn't
    // go into its pixels.
    EXPECT_TRUE(QFile::exists(files.Path("disc/0/0/M0000001"))) << "the viewer on the disc shows the marker";
    const std::string found = RunPython(R"(
import sys
from pydicom.fileset import FileSet
for i in sorted(FileSet(sys.argv[1] + '/DICOMDIR'), key=lambda i: i.path):
    d = i.load()
    print(i.path[-8:], d.pixel_array.shape if 'Rows' in d else d.Modality)
)",
        {files.Path("disc")})
                                  .toStdString();
    // Seven of the ten images arrive, numbered without gaps: I0000001.001 becomes I0000000. A
    // shape is printed only if pydicom could decode the pixels, which covers the RLE image and the
    // one that was stored with PrivateBzip.
    EXPECT_EQ(found,
        "I0000000 (128, 128)\nI0000001 (100, 100, 3)\nI0000002 (64, 64)\nI0000003 SR\nI0000004 RTPLAN\n"
        "I0000005 SR\nI0000006 (64, 64)\n");
}

TEST_F(StoredImages, AreTurnedAsTheOptionsSay)
{
    DicomExportProfile profile;
    profile.options.customMirrorRotateState = Orientation(6);
    // Finds a button by its place among the dialog's children, so adding or moving one in the
    // dialog shifts these numbers.
    const auto click = [](QWidget& dialog, int box) {
        dialog.findChildren<QAbstractButton*>().at(box)->click();
    };
    // Accepting an untouched dialog must keep the custom turn, even though the option that applies
    // it is off.
    TDICOMExportOptionsDialog(profile, true, nullptr).accept();
    EXPECT_EQ(profile.options, (DicomExportOptions{.customMirrorRotateState = Orientation(6)}));

    TDICOMExportOptionsDialog dialog(profile, true, nullptr);
    // The three options expected below start out false, so one click each turns them on.
    for (const int box : {0, 4, 5, 6}) // preprocessing, turned, always so, left and right
        click(dialog, box);
    dialog.findChild<QComboBox*>()->setCurrentIndex(3);
    dialog.accept();
    const Orientation expected = Orientation().FlippedTopBottom().FlippedLeftRight().RotatedLeft();
    EXPECT_EQ(profile.options,
        (DicomExportOptions{.includePreprocessingFilter = true,
            .includeMirrorRotate = true,
            .applyCustomMirrorRotate = true,
            .customMirrorRotateState = expected}));
}
