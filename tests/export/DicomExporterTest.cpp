/*
 * Exports views through TDicomExporter and checks that others get the image that the user saw.
 * WriteImage makes a source with a rising ramp of grey values, a test opens it and edits the view,
 * and Export writes the exported object to a file. That file is opened again and drawn for
 * comparison with the view, or read by Python scripts with pydicom and dciodvfy. The fixture's
 * result belongs to the latest export, so a test must use it before it exports again.
 */
#include "ExportFixture.h"

#include "data/codecs/TransferSyntaxConverter.h"
#include "filters/measurements/Shutter.h"
#include "filters/measurements/SideMarker.h"
#include "foundation/frames/ItemOverrides.h"
#include "support/TestHeader.h"
#include "viewer/cad/CADResults.h"
#include "viewer/views/StateFiles.h"

#include <QtEndian>

namespace {

// What differs between the images of the tests.
struct Source
{
    const char* name;
    int bitsStored = 12;
    bool isSigned = false;
    const char* photometric = "MONOCHROME2";
    double slope = 1;
    double intercept = 0;
    GreyWindow window{2000, 1800}; // of the view
    const char* transferSyntax = syntax::ExplicitLittleEndian;
    const char* function = nullptr; // by which the window is meant
};

// All values that the bits allow.
QString WriteImage(const ConfigFiles& files, const Source& source, const char* spacing = "0.25\\0.25")
{
    constexpr int kRows = 48;
    constexpr int kColumns = 96;
    // For 12 bits 4096 values are spread over 4608 pixels, so some neighbours are equal. With 14
    // bits the step is 16383 / 4607, about 3.6, and each pixel has a value of its own, which the
    // tests that find pixels by value need.
    const int count = 1 << source.bitsStored;
    std::vector<std::int16_t> pixels(kRows * kColumns);
    // The first pixel gets the lowest value and the last one the highest: 0 and 4095 for 12 bits,
    // -2048 and 2047 if they are signed.
    for (int i = 0; i < kRows * kColumns; ++i)
        pixels[i] = static_cast<std::int16_t>(
            std::int64_t{i} * (count - 1) / (kRows * kColumns - 1) - (source.isSigned ? count / 2 : 0));

    TDicomObject object;
    TDataset& data = object.Data();
    // Rows run mainly to the left and columns straight to the feet, as PatientOrientation says
    // too. The slanted row direction has two parts, so an export that mixes up axes or signs gives
    // wrong positions.
    for (const HeaderValue& value : {HeaderValue{tag::SOPClassUID, "1.2.840.10008.5.1.4.1.1.2"},
             {tag::SOPInstanceUID, "1.2.3.1"}, {tag::SeriesInstanceUID, "1.2.3.2"},
             {tag::StudyInstanceUID, "1.2.3.3"}, {tag::PatientName, "Muster^Eva"}, {tag::PatientID, "17"},
             {tag::BodyPartExamined, "KNEE"}, {tag::Modality, "CT"},
             {tag::ImageType, "ORIGINAL\\PRIMARY\\AXIAL"}, {tag::ImagePositionPatient, "-10\\20\\30"},
             {tag::ImageOrientationPatient, "0.8\\0.6\\0\\0\\0\\-1"}, {tag::PixelSpacing, spacing},
             {tag::WindowCenter, "40\\400"}, {tag::WindowWidth, "300\\1500"},
             {tag::PatientOrientation, "L\\F"}, {tag::PhotometricInterpretation, source.photometric}})
        data.SetString(value.tag, value.text);
    if (source.function)
        data.SetString(tag::VOILUTFunction, source.function);
    data.SetFloat(tag::RescaleSlope, source.slope);
    data.SetFloat(tag::RescaleIntercept, source.intercept);
    data.SetInt(tag::SamplesPerPixel, 1);
    data.SetInt(tag::Rows, kRows);
    data.SetInt(tag::Columns, kColumns);
    data.SetInt(tag::BitsAllocated, 16);
    data.SetInt(tag::BitsStored, source.bitsStored);
    data.SetInt(tag::HighBit, source.bitsStored - 1);
    data.SetInt(tag::PixelRepresentation, source.isSigned);
    data.Put(TElement::CreateFromData(tag::PixelData,
        {reinterpret_cast<const char*>(pixels.data()), qsizetype(pixels.size() * 2)}, VR::OW));
    // Saved uncompressed first, because the conversion reads a file. The next call overwrites
    // plain.dcm, so a test should rely on the returned path.
    const QString plain = files.Path("plain.dcm");
    const QString path = files.Path(QLatin1String(source.name) + ".dcm");
    object.SaveToFileAs(plain, QLatin1String(syntax::ExplicitLittleEndian));
    ConvertTransferSyntax(plain, path, QLatin1String(source.transferSyntax));
    return path;
}

class DicomExporter : public ExportFixture
{
protected:
    // The count gives each export of a test a file name of its own, so views opened from earlier
    // exports keep their files. When ExportImage throws, nothing is written and result stays as it
    // was.
    QString Export(const std::shared_ptr<IViewItem>& view, const DicomExportOptions& options = kEverything)
    {
        result = TDicomExporter::ExportImage(view, "1.2.3.99", options);
        const QString path = files.Path(QStringLiteral("export%1.dcm").arg(++m_count));
        result.object->SaveToFile(path);
        return path;
    }

    DicomExportResult result;

private:
    int m_count = 0;
};

const ToneCurve kCurve = [] {
    ToneCurve curve;
    curve.SetPivot(0, {0.1, 0.4});
    curve.SetPivot(2, {0.5, 0.9});
    return curve;
}();

// Each source is followed by its export. The validator of dicom3tools knows what each kind of image must
// have.
QByteArray FindNewFaults(const QStringList& paths)
{
    // Errors are compared as sets of lines: one that the source already has isn't held against the
    // export, and a repeated one counts once. No output means that the exports brought nothing
    // new.
    constexpr char kNewErrors[] = R"(
import subprocess, sys
def errors(path):
    output = subprocess.run(['dciodvfy', path], capture_output=True, text=True, errors='replace').stderr
    return {line for line in output.splitlines() if line.startswith('Error')}
for source, export in zip(sys.argv[1::2], sys.argv[2::2]):
    for error in sorted(errors(export) - errors(source)):
        print(source.split('/')[-1], error)
)";
    return RunPython(kNewErrors, paths);
}

}

// Read without companion files, and with them.
TEST_F(DicomExporter, ShowsTheSameGreyLevels)
{
    // Several cases strain the range of values. In signed_ct the lowest value is -32768 - 1024 =
    // -33792, below what 16 bits hold. In fractions the values go from 0 to 163.83 and the window
    // from 45 to 95.5. In window_beyond_pixels the window begins at -2250, while the lowest value
    // is -1024.
    const Source sources[] = {
        {"radiograph"},
        {"dark_is_high", 12, false, "MONOCHROME1"},
        {"signed_ct", 16, true, "MONOCHROME2", 1, -1024, {1500, -600}},
        {"negative_slope", 12, false, "MONOCHROME2", -0.5, 100, {900, -900}},
        {"fractions", 14, false, "MONOCHROME2", 0.01, 0, {50.5, 70.25}},
        {"window_beyond_pixels", 12, false, "MONOCHROME1", 1, -1024, {4500, 0}},
        {"jpeg", 12, false, "MONOCHROME2", 1, 0, {2000, 1800}, "1.2.840.10008.1.2.4.70"},
        {"soft_ends", 12, false, "MONOCHROME1", 1, -1024, {1000, 900}, syntax::ExplicitLittleEndian,
            "SIGMOID"},
    };
    struct Look
    {
        const char* name;
        bool inverse;
        ToneCurve curve;
        double dynamic;
    };
    const Look looks[] = {{"plain", false, {}, 0}, {"inverse", true, {}, 0}, {"curve", false, kCurve, 0},
        {"inverse curve", true, kCurve, 0}, {"dynamic", false, {}, 0.7}, {"inverse dynamic", true, {}, -0.7}};
    for (const Source& source : sources) {
        const auto view = Open(WriteImage(files, source));
        Turn(*view, Orientation(1)); // also the plain look needs new pixels
        for (const Look& look : looks) {
            SCOPED_TRACE(testing::Message() << source.name << ", " << look.name);
            // All five values are set for each look, since the view is used again and would
            // otherwise carry over the curve or the dynamic of the look before.
            EditValues(*WindowOf(*view), nullptr, [&](WindowLevelValues& values) {
                values.window = source.window.width;
                values.level = source.window.centre;
                values.inverse = look.inverse;
                values.curve = look.curve;
                values.dynamic = look.dynamic;
            });
            // The source is 96 wide and 48 high, and the quarter turn swaps the two.
            const QSize size(48, 96);
            const QImage shown = Show(*view, size);
            const auto exported = Open(Export(view));
            EXPECT_LE(Difference(Show(*exported, size), shown), 1);
            // The file alone has just matched, so the look is in it already. Settings that applied
            // it again would show here: a second inversion, for instance, would undo the first.
            files.Write("P", result.viewSettings);
            LoadFilterSettingsFile(exported.get(), files.Path("P"));
            EXPECT_LE(Difference(Show(*exported, size), shown), 1);
            EXPECT_EQ(Show(*view, size), shown); // the user's view stays
        }
    }
}

// Whatever the header says of a place must say it of the same pixels, known by their values, and of the same
// point of the patient.
TEST_F(DicomExporter, TurnsTheHeaderWithThePixels)
{
    // For each file the script collects what its header points at: the patient coordinates of
    // three pixels, the pixel under the overlay's only dot, the shutter's corners, the centre of
    // the circle, and the image turned back to how it lay on the detector. The three pixels are
    // known by their values at 0, 1000 and 4607 in the source, 1000 being row 10, column 40.
    // Corners are sorted because a turn changes which one is upper left. An assertion also
    // compares PatientOrientation with the direction cosines.
    constexpr char kPlaces[] = R"(
import sys, numpy as np, pydicom

def places(path):
    d = pydicom.dcmread(path)
    a = d.pixel_array
    row, column = np.array(d.ImageOrientationPatient, float).reshape(2, 3)
    def patient(value):
        y, x = np.argwhere(a == value)[0]
        return np.array(d.ImagePositionPatient, float) + row * x * d.PixelSpacing[1] + column * y * d.PixelSpacing[0]
    letter = lambda v: ('LPH' if v[np.abs(v).argmax()] > 0 else 'RAF')[np.abs(v).argmax()]
    assert list(d.PatientOrientation) == [letter(row), letter(column)], d.PatientOrientation
    assert a.shape == (d.Rows, d.Columns) and len(d.PixelData) == a.size * 2
    y, x = np.argwhere(d.overlay_array(0x6000))[0] + np.array(d[0x6000, 0x50].value) - 1
    top, bottom, left, right = (int(d.get(name)) - 1 for name in ['ShutterUpperHorizontalEdge',
        'ShutterLowerHorizontalEdge', 'ShutterLeftVerticalEdge', 'ShutterRightVerticalEdge'])
    centre = [int(n) - 1 for n in d.CenterOfCircularShutter]
    on_detector = np.fliplr(a) if d.FieldOfViewHorizontalFlip == 'YES' else a
    on_detector = np.rot90(on_detector, int(d.FieldOfViewRotation) // 90)
    return [patient(v) for v in marks], a[y, x], sorted(a[[top, top, bottom, bottom],
        [left, right, left, right]]), a[tuple(centre)], on_detector

marks = pydicom.dcmread(sys.argv[1]).pixel_array.flat[[0, 1000, 4607]]
source = places(sys.argv[1])
for path in sys.argv[2:]:
    here = places(path)
    print(np.allclose(source[0], here[0], atol=1e-6) and source[1] == here[1] and source[2] == here[2]
        and source[3] == here[3] and np.array_equal(source[4], here[4]))
)";
    // 14 bits make the values unique, and unequal spacings betray an export that turns the pixels
    // but doesn't swap the two.
    const QString plain = WriteImage(files, {"places", 14}, "0.5\\0.25");
    TDicomObject object;
    object.LoadFromFile(plain);
    TDataset& data = object.Data();
    QByteArray bits(2 * 20 * 10 / 8, '\0');
    // One dot in row 3, column 4 of the overlay, counted from 0: bit 64, which is the lowest bit
    // of byte 8.
    bits[(3 * 20 + 4) / 8] = 1 << (3 * 20 + 4) % 8;
    data.SetInt(tag::OverlayRows, 10);
    data.SetInt(tag::OverlayColumns, 20);
    data.SetString(tag::OverlayType, "G");
    // Row 5 and column 7, counted from 1, so the dot lies on image row 5 + 3 - 1 = 7 and column 7
    // + 4 - 1 = 10, counted from 0.
    data.Put(TElement::CreateFromData(tag::OverlayOrigin, QByteArray("\5\0\7\0", 4), VR::SS));
    data.SetInt(tag::OverlayBitsAllocated, 1);
    data.SetInt(tag::OverlayBitPosition, 0);
    // 200 bits need 25 bytes, and DICOM wants values of even length, hence 26.
    data.Put(TElement::CreateFromData(tag::OverlayData, bits.first(26), VR::OW));
    data.SetString(tag::ShutterShape, "RECTANGULAR\\CIRCULAR");
    data.SetString(tag::ShutterLeftVerticalEdge, "4");
    data.SetString(tag::ShutterRightVerticalEdge, "90");
    data.SetString(tag::ShutterUpperHorizontalEdge, "2");
    data.SetString(tag::ShutterLowerHorizontalEdge, "40");
    // The row comes first. Like the edges it counts from 1, so the script takes 1 off before it
    // indexes the pixels.
    data.SetString(tag::CenterOfCircularShutter, "11\\70");
    data.SetString(tag::RadiusOfCircularShutter, "9");
    data.SetString(tag::FieldOfViewRotation, "90");
    data.SetString(tag::FieldOfViewHorizontalFlip, "NO");
    const QString path = files.Path("source.dcm");
    object.SaveToFile(path);

    QStringList paths{path};
    const auto view = Open(path);
    for (int i = 0; i < 8; ++i) {
        Turn(*view, Orientation(i));
        paths << Export(view, {.includeMirrorRotate = true});
        // Orientation(0) leaves the image as it lies, so that export alone keeps its stored
        // pixels.
        EXPECT_EQ(result.pixelDataModified, i != 0);
    }
    EXPECT_EQ(RunPython(kPlaces, paths), QByteArray("True\n").repeated(8));
}

// Of the image itself and of one that it was made from. The new images are turned once more.
TEST_F(DicomExporter, KeepsFindingsOnTheirPixels)
{
    const QPointF place(70.5, 10.5);
    // Hides the fixture's member of that name in this test: here it is what was found in the
    // image, not an export.
    const auto result = std::make_shared<const CADReportedImage>(CADReportedImage{{{.centre = {place}}}});
    const QString path = WriteImage(files, {"found", 14});
    const auto valueAt = [](const QString& file, QPointF point) {
        TDicomObject image;
        image.LoadFromFile(file);
        const QByteArray pixels = image.ReadFrameBytes(0);
        // The place is the middle of column 70 in row 10. Cutting off the halves gives index 10 *
        // 96 + 70 = 1030, where the ramp has the value 3662.
        const auto index = int(point.y()) * image.Data().GetInt(tag::Columns) + int(point.x());
        return qFromLittleEndian<quint16>(pixels.constData() + 2 * index);
    };
    for (int i = 0; i < 8; ++i) {
        const auto view = Open(path);
        Turn(*view, Orientation(i));
        const QString once = Export(view, {.includeMirrorRotate = true});
        const auto turned = Open(once);
        Turn(*turned, Orientation(5));
        for (const QString& file : {once, Export(turned, {.includeMirrorRotate = true})}) {
            const auto found = FindResult({.images = {{"1.2.3.1", result}}}, *Open(file)->GetDataItem());
            ASSERT_TRUE(found) << i;
            EXPECT_EQ(valueAt(file, found->findings[0].centre[0]), valueAt(path, place)) << i;
        }
    }
}

// Its maker mirrored the image for presentation and doesn't say so; the export mirrors it back.
TEST_F(DicomExporter, KeepsFindingsWhereOnlyTheSidesTellHowAnImageLies)
{
    const QString path = WriteImage(files, {"mirrored"});
    TDicomObject object;
    // The pixels have to be in memory, because the object is saved over the file that it was read
    // from.
    object.LoadFromFile(path, {.loadPixelData = true});
    TDataset& data = object.Data();
    // The report below has A for the rows of image 1.1, while this copy says P, the opposite side.
    // That difference is the sign that it was mirrored.
    data.SetString(tag::PatientOrientation, "P\\F");
    data.MakeSequence(tag::SourceImageSequence).Add().SetString(tag::ReferencedSOPInstanceUID, "1.1");
    object.SaveToFile(path);
    const QSize size(int(data.GetInt(tag::Columns)), int(data.GetInt(tag::Rows)));
    CADReportedImage reported{{{.centre = {QPointF(10, 20)}}}};
    reported.patientOrientation = "A\\F";
    reported.size = size;
    const auto view = Open(path);
    const Orientation mirrored = Orientation().FlippedLeftRight();
    Turn(*view, mirrored);
    const auto found = FindResult({.images = {{"1.1", std::make_shared<CADReportedImage>(reported)}}},
        *Open(Export(view, {.includeMirrorRotate = true}))->GetDataItem());
    ASSERT_TRUE(found);
    // Mirrored back, the export lies like image 1.1 and the point needs no change. Taken for
    // mirrored, it would be at x = 96 - 10 = 86.
    EXPECT_EQ(found->findings[0].centre[0], QPointF(10, 20));
}

TEST_F(DicomExporter, LeavesWhatNeedsNoNewPixels)
{
    const QString path = WriteImage(files, {"plain"});
    const auto view = Open(path);
    OverridesOf(*view->GetDataItem()).SetString(tag::PatientName, "M\u00FCller^Eva");
    // Empty values end differently: PatientID disappears from the export, while BodyPartExamined
    // stays as an element without a value.
    OverridesOf(*view->GetDataItem()).SetString(tag::PatientID, "");
    OverridesOf(*view->GetDataItem()).SetString(tag::BodyPartExamined, "");
    EditValues(*PlaceOf(*view), nullptr, [](TransformationValues& values) { values.zoomFactor = 3; });
    EditValues(*WindowOf(*view), nullptr, [](WindowLevelValues& values) { values.window = 77; });
    EXPECT_FALSE(TDicomExporter::PixelDataNeedsModification(*view, kEverything));
    EXPECT_EQ(TDicomExporter::ValidateViewItem(view), QString());

    TDicomObject source, exported;
    source.LoadFromFile(path);
    exported.LoadFromFile(Export(view));
    EXPECT_FALSE(result.pixelDataModified);
    // With the same pixels it is still the same image, so it keeps its UIDs and doesn't take the
    // series UID that Export passes.
    EXPECT_EQ(result.sopInstanceUID, "1.2.3.1");
    EXPECT_EQ(result.seriesInstanceUID, "1.2.3.2");
    EXPECT_EQ(exported.ReadFrameBytes(0), source.ReadFrameBytes(0));
    EXPECT_EQ(exported.Data().GetString(tag::PatientName), "M\u00FCller^Eva");
    EXPECT_EQ(exported.Data().Find(tag::PatientID), nullptr);
    EXPECT_NE(exported.Data().Find(tag::BodyPartExamined), nullptr); // stays empty
    EXPECT_TRUE(result.viewSettings.contains("77"));

    // A custom orientation counts in place of the shown one.
    Turn(*view, Orientation(3));
    DicomExportOptions custom = kEverything;
    // No custom orientation is filled in, and the default one turns nothing, so the shown turn no
    // longer calls for new pixels.
    custom.applyCustomMirrorRotate = true;
    EXPECT_TRUE(TDicomExporter::PixelDataNeedsModification(*view, kEverything));
    EXPECT_FALSE(TDicomExporter::PixelDataNeedsModification(*view, custom));
}

TEST_F(DicomExporter, MarksNewPixelsAsDerived)
{
    // The transfer syntax is JPEG 2000, which may lose detail. The mark for lossy compression must
    // be there although the export itself is uncompressed.
    const auto view = Open(
        WriteImage(files, {"lossy", 12, false, "MONOCHROME2", 1, 0, {2000, 1800}, "1.2.840.10008.1.2.4.91"}));
    Turn(*view, Orientation(1));
    TDicomObject exported;
    exported.LoadFromFile(Export(view));
    const TDataset& data = exported.Data();
    EXPECT_EQ(data.GetString(tag::ImageType), "DERIVED\\PRIMARY\\AXIAL");
    EXPECT_EQ(data.GetString(tag::LossyImageCompression), "01");
    EXPECT_EQ(exported.GetTransferSyntax(), QLatin1String(syntax::ExplicitLittleEndian));
    EXPECT_EQ(data.GetString(tag::SeriesInstanceUID), "1.2.3.99");
    EXPECT_EQ(data.GetString(tag::SOPInstanceUID), result.sopInstanceUID);
    EXPECT_NE(result.sopInstanceUID, "1.2.3.1");
    // The source offers two windows, the export just the one of the view.
    EXPECT_EQ(data.Find(tag::WindowWidth)->GetVM(), 1);
}

// A zoomed and moved view looks the same when the export is opened with its companion file.
TEST_F(DicomExporter, LeavesTheRestOfTheViewToCompanionFiles)
{
    const auto view = Open(WriteImage(files, {"moved"}, "0.5\\0.25"));
    EditValues(*WindowOf(*view), nullptr, [](WindowLevelValues& values) {
        values = {{}, 4000, 2000};
        values.inverse = true;
    });
    Draw(*view,
        {{.kind = FindGraphicKind("TKVUDistance"),
            .points = {{66, 16}, {76, 20}},
            .label = QPointF(68, 24)}});
    DicomExportOptions options = kEverything;
    // With the overlay on, the line would go into the image and be missing from the measurements
    // that this test loads.
    options.includeMeasurementsOverlay = false;
    for (int i = 0; i < 8; ++i) {
        EditValues(*PlaceOf(*view), nullptr, [&](TransformationValues& values) {
            values = {.zoomFactor = 4, .centre = {20, -5}, .orientation = Orientation(i)};
        });
        const auto exported = Open(Export(view, options));
        files.Write("P", result.viewSettings);
        files.Write("M", result.measurements);
        LoadFilterSettingsFile(exported.get(), files.Path("P"));
        LoadMeasurementsFile(exported.get(), files.Path("M"));
        EXPECT_LE(Difference(Show(*exported, {96, 96}), Show(*view, {96, 96})), 2) << i;
    }
}

// A thin line over certain pixels, known by their values, lies over the same ones in every export.
TEST_F(DicomExporter, DrawsMeasurementsOnTheirStructure)
{
    // The line runs down column 20 from row 10 to 40. The script takes rows 12 to 37, clear of its
    // ends, and finds the same pixels in each export by their values. All of them must be drawn,
    // and none of those five columns to the left.
    constexpr char kOverlays[] = R"(
import sys, numpy as np, pydicom
a = pydicom.dcmread(sys.argv[1]).pixel_array
line, beside = a[12:38, 20], a[12:38, 15]
for path in sys.argv[2:]:
    d = pydicom.dcmread(path)
    drawn = d.overlay_array(0x6000) > 0
    print(drawn[np.isin(d.pixel_array, line)].all() and not drawn[np.isin(d.pixel_array, beside)].any())
)";
    const QString path = WriteImage(files, {"drawn", 14}, "0.5\\0.25");
    const auto view = Open(path);
    Draw(*view,
        {{.kind = FindGraphicKind("TKVUDistance"),
             .points = {{20.5, 10.5}, {20.5, 40.5}},
             .label = QPointF(70, 24)},
            {.kind = ShutterKind(), .points = {{10, 5}, {90, 45}}}});
    DicomExportOptions options{.includeMeasurementsOverlay = true, .includeMirrorRotate = true};
    QStringList paths{path};
    for (int i = 0; i < 8; ++i) {
        Turn(*view, Orientation(i));
        paths << Export(view, options);
        EXPECT_FALSE(result.measurements.contains("TKVUDistance")) << "it would be drawn twice";
        // A shutter doesn't go into the overlay and stays in the companion file.
        EXPECT_TRUE(result.measurements.contains("TRectangularShutter"));
    }
    EXPECT_EQ(RunPython(kOverlays, paths), QByteArray("True\n").repeated(8));
    EXPECT_EQ(FindMeasurements(*view)->GetValues().graphics.size(), 2u);

    // An image whose overlays are all in use has no room for them.
    TDicomObject full;
    full.LoadFromFile(path);
    // These are the 16 overlay groups from 6000 to 601E, each with 96 * 48 / 8 = 576 bytes, a bit
    // for each pixel.
    for (DicomTag group = 0x60000000; group < 0x60200000; group += 0x00020000)
        full.Data().Put(TElement::CreateFromData(group + 0x3000, QByteArray(576, '\0'), VR::OW));
    full.SaveToFile(files.Path("full.dcm"));
    const auto crowded = Open(files.Path("full.dcm"));
    Draw(*crowded, FindMeasurements(*view)->GetValues().graphics);
    Export(crowded, options);
    // With no overlay left, the line goes to the companion file rather than being lost.
    EXPECT_TRUE(result.measurements.contains("TKVUDistance"));
}

// Others see no more than the user does, whatever they do with window and pixels.
TEST_F(DicomExporter, WritesNothingThatAShutterCovers)
{
    // A border of four pixels must have one colour all round. The shutter covers at least 5 pixels
    // on each side, so the border lies under it in every orientation. Grey images get a third axis
    // of length 1, so that the code for colour fits them too.
    constexpr char kEdges[] = R"(
import sys, numpy as np, pydicom
for path in sys.argv[1:]:
    a = np.atleast_3d(pydicom.dcmread(path).pixel_array)
    edge = np.concatenate([part.reshape(-1, a.shape[2]) for part in (a[:4], a[-4:], a[:, :4], a[:, -4:])])
    if len(np.unique(edge, axis=0)) != 1:
        print(path)
)";
    QStringList exports;
    QStringList pairs;
    for (const QString& path : {WriteImage(files, {"slice", 12, false, "MONOCHROME2", 1, -1024}),
             WriteImage(files, {"dark_is_high", 12, false, "MONOCHROME1"}),
             WriteImage(files, {"signed_slope", 12, true, "MONOCHROME2", -1, 10}),
             PydicomFile("ExplVR_BigEnd.dcm"), SampleFile("various/JPGLosslessP14SV1_1s_1f_8b.dcm"),
             PydicomFile("SC_ybr_full_422_uncompressed.dcm"), SampleFile("compression/US1_J2KR.dcm"),
             SampleFile("various/gdcm-US-ALOKA-16.dcm")}) {
        if (path.isEmpty())
            continue; // the folder of sample files is not there
        const auto view = Open(path);
        const QSize size(view->GetImageItem()->GetWidth(), view->GetImageItem()->GetHeight());
        Draw(*view,
            {{.kind = ShutterKind(), .points = {{10, 5}, QPointF(size.width() - 20, size.height() - 8)}}});
        for (int i = 0; i < 8; ++i) {
            SCOPED_TRACE(testing::Message() << path.toStdString() << ", " << i);
            Turn(*view, Orientation(i));
            exports << Export(view);
            // Also true for Orientation(0): covering alone needs new pixels, and with them a new
            // UID.
            EXPECT_TRUE(result.pixelDataModified);
            EXPECT_NE(result.sopInstanceUID, view->GetDataItem()->GetSOPInstanceUID());
            const QSize turned = Orientation(i).Map(size).toSize();
            EXPECT_LE(Difference(Show(*Open(exports.back()), turned), Show(*view, turned)), 1);
        }
        // After the loop only the last of the eight exports goes to the validator, paired with its
        // source.
        pairs << path << exports.back();
    }
    EXPECT_STREQ(RunPython(kEdges, exports).constData(), "");
    EXPECT_STREQ(FindNewFaults(pairs).constData(), "");

    const auto film = Open(PydicomFile("SC_rgb_rle_2frame.dcm"));
    Draw(*film, {{.kind = ShutterKind(), .points = {{10, 5}, {80, 90}}}});
    EXPECT_THROW(Export(film), Exception) << "what can't be covered stays here";
    EXPECT_NO_THROW(Export(film, {.includeMarkers = true})) << "as it is stored";
}

// A bright letter with a dark edge, upright in its corner, whatever values are bright.
TEST_F(DicomExporter, WritesSideMarkersIntoThePixels)
{
    const Graphic marker{
        .kind = SideMarkerKind(), .label = QPointF(80, 12), .details = SideMarkerDetails(SideMarker::Left)};
    for (const Source& source : {Source{"bright_is_high"}, Source{"bright_is_low", 12, false, "MONOCHROME1"},
             Source{"signed_slope", 12, true, "MONOCHROME2", -1, 10}}) {
        const auto view = Open(WriteImage(files, source));
        // The middle of the values: 0 to 4095 gives 2047.5, while slope -1 with intercept 10 turns
        // -2048 to 2047 into 2058 to -2037, which gives 10.5. A window of 4095 around it shows the
        // whole ramp from black to white.
        const double centre = source.isSigned ? 10.5 : 2047.5;
        for (int i = 0; i < 8; ++i) {
            SCOPED_TRACE(testing::Message() << source.name << ", " << i);
            EditValues(*WindowOf(*view), nullptr, [&](WindowLevelValues& values) {
                values.window = 4095;
                values.level = centre;
            });
            Turn(*view, Orientation(i));
            const QSize size = Orientation(i).Map(QSize(96, 48)).toSize();
            const QImage plain = Show(*view, size);
            Draw(*view, {marker});
            const QImage marked = Show(*Open(Export(view)), size);
            // Draw replaces the graphics, so this clears the marker before the next round takes
            // its plain picture.
            Draw(*view, {});
            QRect changed;
            std::set<int> levels;
            for (int y = 0; y < size.height(); ++y)
                for (int x = 0; x < size.width(); ++x)
                    if (std::abs(qRed(marked.pixel(x, y)) - qRed(plain.pixel(x, y))) > 1) {
                        changed |= QRect(x, y, 1, 1);
                        levels.insert(qRed(marked.pixel(x, y)));
                    }
            // The marker's place is given for the unturned image and has to be turned with it.
            const QPointF expected = Orientation(i).MapPoint(*marker.label, QSizeF(96, 48));
            EXPECT_LE((QRectF(changed).center() - expected).manhattanLength(), 6);
            // The letter is fully white and its edge fully black, with no greys between.
            EXPECT_EQ(levels, (std::set{0, 255}));
        }
    }
}

// Else "Auto" would find a window for the letters, and the image would be black in it. Scanners use 12 of 16
// bits.
TEST_F(DicomExporter, SideMarkersStayAmongTheGreysOfTheImage)
{
    const auto greysOf = [](const QString& path) {
        TDicomObject image;
        image.LoadFromFile(path);
        const QByteArray pixels = image.ReadFrameBytes(0);
        std::set<int> greys;
        for (qsizetype i = 0; i < pixels.size(); i += 2)
            greys.insert(image.Data().GetInt(tag::PixelRepresentation) == 1
                    ? qFromLittleEndian<qint16>(pixels.constData() + i)
                    : qFromLittleEndian<quint16>(pixels.constData() + i));
        return greys;
    };
    for (const bool isSigned : {false, true})
        for (const bool hasOneGrey : {false, true}) {
            SCOPED_TRACE(testing::Message() << isSigned << hasOneGrey);
            const QString path = WriteImage(files, {"scanned", 12, isSigned});
            TDicomObject image;
            image.LoadFromFile(path, {.loadPixelData = true});
            // The header now claims 16 bits while the values still fill 12, at most 4095. A letter
            // at the top of the claimed range would be far brighter than the image.
            image.Data().SetInt(tag::BitsStored, 16);
            image.Data().SetInt(tag::HighBit, 15);
            // Bytes of 1 make each pixel 257, so the image has no range of its own to take the
            // letter's greys from.
            if (hasOneGrey)
                image.Data().Find(tag::PixelData)->SetRawData(QByteArray(96 * 48 * 2, '\1'));
            image.SaveToFile(path);
            const auto view = Open(path);
            Draw(*view,
                {{.kind = SideMarkerKind(),
                    .label = QPointF(80, 12),
                    .details = SideMarkerDetails(SideMarker::Left)}});
            const std::set<int> before = greysOf(path);
            const std::set<int> after = greysOf(Export(view, {.includeMarkers = true}));
            EXPECT_TRUE(result.pixelDataModified);
            // One grey of the image, one of the letter and one of its edge make three. Otherwise
            // the lowest and highest values must stay those of the image.
            if (hasOneGrey)
                EXPECT_EQ(after.size(), 3u) << "the letter is seen";
            else
                EXPECT_EQ(
                    std::pair(*after.begin(), *after.rbegin()), std::pair(*before.begin(), *before.rbegin()));
        }
}

// Letters of few pixels stay whole wherever the user has put them, and their edge lies close to them.
TEST_F(DicomExporter, SideMarkersOfSmallImagesAreWhole)
{
    const auto view = Open(WriteImage(files, {"small"}));
    EditValues(*WindowOf(*view), nullptr, [](WindowLevelValues& values) { values = {{}, 4095, 2047.5}; });
    const QSize size(96, 48);
    const QImage plain = Show(*view, size);
    std::set<std::size_t> letters; // how many pixels they have
    // The middle, two corners and two sides, where a letter centred on its place could be cut off.
    // The ramp reaches only half of its range at row 24, so white stands out at these places.
    for (const QPointF place :
        {QPointF(48, 24), QPointF(4, 4), QPointF(92, 4), QPointF(2, 24), QPointF(94, 24)}) {
        Draw(*view,
            {{.kind = SideMarkerKind(), .label = place, .details = SideMarkerDetails(SideMarker::Right)}});
        const QImage marked = Show(*Open(Export(view)), size);
        std::size_t bright = 0;
        for (int y = 0; y < size.height(); ++y)
            for (int x = 0; x < size.width(); ++x) {
                const int change = qRed(marked.pixel(x, y)) - qRed(plain.pixel(x, y));
                // Brighter pixels are the letter, darker ones its edge. A darker pixel must have a
                // white one among its neighbours, which are fewer at the border of the image.
                bright += change > 1;
                const QRect around = QRect(x - 1, y - 1, 3, 3) & marked.rect();
                bool isBeside = change >= -1;
                for (int i = around.top(); i <= around.bottom(); ++i)
                    for (int k = around.left(); k <= around.right(); ++k)
                        isBeside = isBeside || qRed(marked.pixel(k, i)) == 255;
                EXPECT_TRUE(isBeside) << x << ", " << y;
            }
        letters.insert(bright);
    }
    // The same count in all five places means that no letter lost pixels; the lower bound rules
    // out that none was drawn.
    EXPECT_EQ(letters.size(), 1u) << "some are cut off";
    EXPECT_GE(*letters.begin(), 8u);
}

TEST_F(DicomExporter, SaysWhatItCantRender)
{
    const struct
    {
        QString file;
        const char* message;
    } cases[] = {
        {SampleFile("compression/VL1_UNC.dcm"), "Source pixel data in 8 bit is not supported."},
        {SampleFile("various/emri_small.dcm"), "Export of multiframe images is not supported."},
    };
    for (const auto& c : cases) {
        if (c.file.isEmpty())
            continue; // the folder of sample files is not there
        const auto view = Open(c.file);
        ASSERT_TRUE(view) << qPrintable(c.file);
        EXPECT_FALSE(Export(view).isEmpty()); // unchanged they leave all the same
        // Only the turn calls for new pixels, and these the exporter can't make for such files.
        Turn(*view, Orientation(1));
        EXPECT_EQ(TDicomExporter::ValidateViewItem(view), c.message);
        try {
            Export(view);
            ADD_FAILURE() << c.message;
        } catch (const Exception& error) {
            EXPECT_EQ(error.Message(), c.message);
        }
    }

    // The file that a view came from may have been replaced since.
    const auto former = Open(WriteImage(files, {"replaced"}));
    // QFile::copy doesn't replace an existing file, so the old one has to go first. The view still
    // stands for the former image, and the export refuses to put its look on another one.
    ASSERT_TRUE(QFile::remove(files.Path("replaced.dcm")));
    ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), files.Path("replaced.dcm")));
    EXPECT_THROW(Export(former), Exception);
    EXPECT_EQ(TDicomExporter::ValidateViewItem(nullptr), "Source view item is not assigned.");
}

TEST_F(DicomExporter, AddsNoFaultsToRealImages)
{
    // Multiframe images can't be exported with new pixels, so the first frame is saved as an image
    // of one frame that keeps its class.
    constexpr char kFirstFrame[] = R"(
import sys, pydicom
d = pydicom.dcmread(sys.argv[1])
d.PixelData = d.pixel_array[0].tobytes()
d.NumberOfFrames = 1
d.save_as(sys.argv[2])
)";
    const QString film = SampleFile("odd/enhanced_ct.dcm");
    const QString enhanced = film.isEmpty() ? film : files.Path("enhanced.dcm");
    if (!film.isEmpty())
        RunPython(kFirstFrame, {film, enhanced});

    QStringList paths;
    for (const QString& path :
        {PydicomFile("CT_small.dcm"), PydicomFile("MR_small.dcm"), SampleFile("compression/RG3_UNC.dcm"),
            SampleFile("compression/RG3_JPLY.dcm"), SampleFile("compression/MR1_J2KI.dcm"), enhanced,
            SampleFile("various/MR-SIEMENS-DICOM-WithOverlays.dcm")}) {
        if (path.isEmpty())
            continue; // the folder of sample files is not there
        const auto view = Open(path);
        Turn(*view, Orientation(5));
        EditValues(*WindowOf(*view), nullptr, [&](WindowLevelValues& values) {
            values.curve = kCurve;
            values.inverse = path != enhanced; // its class has no other kind of grey
        });
        // The source must come first, as FindNewFaults takes the paths in pairs; the export is
        // then the last one and is opened below.
        paths << path << Export(view);
        const QSize size =
            Orientation(5)
                .Map(QSize(view->GetImageItem()->GetWidth(), view->GetImageItem()->GetHeight()))
                .toSize();
        EXPECT_LE(Difference(Show(*Open(paths.back()), size), Show(*view, size)), 1) << qPrintable(path);
    }
    EXPECT_STREQ(FindNewFaults(paths).constData(), "");
}
