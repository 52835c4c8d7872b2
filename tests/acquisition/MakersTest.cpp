// Every kind of scanner: a script takes the place of its maker's program, and leaves that maker's files.
#include "ScannerFixture.h"
#include "acquisition/drivers/Scanners.h"
#include "acquisition/exposure/ExposureFile.h"
#include "acquisition/run/ScanBackup.h"
#include "foundation/dicom/DicomObject.h"
#include "frame/config/exchange/FtpClientConfig.h"
#include "support/TestTiff.h"

#include <QProcess>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTest>

namespace {

// Part of a radiograph, in the forms that the makers' files are made of.
constexpr char kMakePictures[] = R"(
import numpy, pydicom, sys
from PIL import Image
image = pydicom.dcmread(sys.argv[1])
pixels = numpy.ascontiguousarray(image.pixel_array[600:800, 500:800])
image.PixelData = pixels.tobytes()
image.Rows, image.Columns = pixels.shape
image.PixelSpacing = [0.1, 0.1]
image.PatientAge = '047Y'
del image[0xfffcfffc]
folder = sys.argv[2]
image.save_as(folder + '/picture.dcm')
open(folder + '/picture.raw', 'wb').write(image.PixelData)
Image.fromarray(pixels).save(folder + '/picture.tif', dpi=(254, 254))
)";

// A line for each image: how it differs from that picture, and what it tells of the exposure.
constexpr char kCompare[] = R"(
import numpy, pydicom, sys
picture = pydicom.dcmread(sys.argv[1]).pixel_array.astype(int)
for file in sys.argv[2:]:
  image = pydicom.dcmread(file)
  pixels = image.pixel_array.astype(int)
  if pixels.shape != picture.shape:
    print(pixels.shape, end=' ')
  elif (pixels == picture).all():
    print('same', end=' ')
  else:
    print('inverted', set((pixels + picture).flatten()), end=' ')
  print(image.Modality, image.BitsStored, image.get('PixelSpacing'), end='')
  for name in ('KVP XRayTubeCurrent ExposureTime Exposure FocalSpots DistanceSourceToDetector ScanVelocity '
               'ImageAndFluoroscopyAreaDoseProduct RelativeXRayExposure BodyPartThickness BodyPartExamined '
               'ViewPosition EthnicGroup PatientAge').split():
    if image.get(name):
      print(' ' + name + '=' + str(image.get(name)), end='')
  print(' ' + image.Manufacturer + ' ' + str(image.PatientName) + ' ' + image.PatientID)
)";

struct SideFileContent
{
    QString name;
    QByteArray content;
};

// One row for BringTheirImages. The type selects settings and driver; the picture is laid under
// imageName with its side files, and afterwards arguments and result are compared.
struct Maker
{
    int type;
    QString arguments; // of the program, each with a bar behind it
    QString picture;   // the form of the image file, by its extension
    QString imageName;
    std::vector<SideFileContent> sideFiles;
    // The line that kCompare prints, without the patient's name and ID, which the test appends.
    // Where the maker is empty the row ends in a blank, because the script prints one on both
    // sides of it.
    QString result;
};

// \xB5 is the micro sign in Latin-1; ValuesComeAsTheyWereWritten has it in UTF-8, and both must be
// understood. 100 micrometres make the 0.1 mm that the rows expect.
const QByteArray kRawSize = "ColsPerFrame=300\r\nLinesPerFrame=200\r\nPixelSize[\xB5m]=100\r\n";
// A section for each value, with the bare value on the line below. Units and blanks are tolerated:
// 80 kV gives 80, 2.5 becomes the whole number 25, and the current none gives no value.
const QByteArray kExposure =
    "[Body Part Examined]\r\nHAND\r\n[View Position]\r\nAP\r\n[Pixel Pitch mm]\r\n0.1\r\n"
    "[kvp]\r\n80 kV\r\n[Current mA]\r\nnone\r\n[Duration msec]\r\n12\r\n"
    "[Dose Indicator]\r\n 2.5 \r\n[Dose dGy*cm*cm]\r\n1.5\r\n";
// Only the voltage is filled in, and the empty dose must not reach the image. CS holds the check
// character; U is what SignsItsFile expects for the text 100.
const QByteArray kGeneratorFile =
    "<?xml version=\"1.0\"?><x><Aufnahmedaten><Gen50RFT><typ></typ><kv>100</kv><mGy_cm2></mGy_cm2>"
    "<CS>U</CS></Gen50RFT></Aufnahmedaten></x>";

// The side files state the pixel size in several units: 43000 becomes 0.043 mm, 84.5 becomes
// 0.0845 and 85 becomes 0.085. A TIFF file has it from its 254 dpi, 25.4 / 254 = 0.1 mm, and the 9
// of type 5 is ignored. The number behind inverted is the sum of old and new pixel, so {1023}
// means turned over within 10 bits and {16383} within 14. Type 6 separates its values by commas,
// so the comma and the quote in the name must not reach its argument.
const std::vector<Maker> kMakers = {
    {1, "/quiet|", "raw", "a.XYZ",
        {{"a.dat",
             "[ImageInfo]\r\nPixel_X=300\r\nPixel_Y=200\r\nBitsPerPixel=16\r\nRes_X=43000\r\nRes_Y=43000\r\n"
             "AvgPix=512\r\nScannerSerial=S7\r\n"},
            {"a.bmp", "preview"}},
        "same CR 16 [0.043, 0.043] RelativeXRayExposure=512 Dürr GmbHS7"},
    {2, "", "raw", "a.DAT", {{"a.ini", kRawSize}, {"a.txt", "Schädel, lat."}},
        "inverted {1023} DX 16 [0.1, 0.1] BodyPartExamined=SCHADEL LAT Varian"},
    {3, "%1|", "dcm", "a.DCM", {{"Bodypart.dat", "KNEE"}},
        "inverted {16383} DX 16 [0.1, 0.1] BodyPartExamined=KNEE Thales"},
    {4, "%1/dx.tif|", "tif", "dx.tif", {{"dx.ini", kExposure}},
        "same DX 16 [0.1, 0.1] KVP=80 ExposureTime=12 ImageAndFluoroscopyAreaDoseProduct=1.5 "
        "RelativeXRayExposure=25 BodyPartExamined=HAND ViewPosition=AP Xcan AG"},
    {5, "%1|", "tif", "a.icr",
        {{"a.ini",
            "[Anatomy Info]\r\nKVP=70\r\nMA=-1\r\n[CR]\r\nplate dose= 300 \r\n[Image Info]\r\nPixel Spacing=9\r\n"}},
        "same CR 16 [0.1, 0.1] KVP=70 RelativeXRayExposure=300 iCR"},
    {6, "1,1,O Neil,Ann Eve,7,,O,A1|", "dcm", "a.dcm", {},
        "same CR 10 [0.1, 0.1] BodyPartExamined=EXTREMITY ViewPosition=AP Orex"},
    {7, "/quiet|", "raw", "a.XYZ",
        {{"a.dat", "[ImageInfo]\r\nPixel_X=300\r\nPixel_Y=200\r\nRes_X=25000\r\nRes_Y=25000\r\n"}},
        "(100, 150) CR 16 [0.05, 0.05] Air Techniques Inc"},
    {8, "%1/import.dcm|", "dcm", "a.dcm", {{"GEN50RFT_A.xml", kGeneratorFile}},
        "same DX 10 [0.1, 0.1] KVP=100 BodyPartExamined=EXTREMITY ViewPosition=AP Betschart AG"},
    {9, "", "raw", "a.dat", {{"a.ini", kRawSize}, {"a.txt", "Knee"}},
        "inverted {16383} DX 14 [0.1, 0.1] BodyPartExamined=KNEE Samsung"},
    {10, "%1|", "raw", "a.dat", {{"a.ini", "ImgCols=300\nImgRows=200\nPixelSpacing=0.2\\0.1\n"}},
        "same CR 12 [0.2, 0.1] Alara"},
    {11, "%1/dx.tif|", "tif", "dx.tif", {}, "same OT 16 [0.1, 0.1] Microtec"},
    {12, "", "raw", "a.dat", {{"a.ini", "Width=300\r\nHeight=200\r\nPixelSize[\xB5m]=84.5\r\n"}},
        "same DX 14 [0.0845, 0.0845] "},
    {13, "%1|", "raw", "a.dat",
        {{"a.ini",
            "[ImageParams]\r\nColsPerFrame=300\r\nLinesPerFrame=200\r\nBitsPerPixel=12\r\nResolutionX=85\r\n"
            "ResolutionY=85\r\n"}},
        "same OT 12 [0.085, 0.085] Vidar"},
    {14, "%1|", "tif", "a.tif", {}, "same OT 16 [0.1, 0.1] Generic"},
    {15, "", "tif", "a.tif", {{"a.ini", kExposure}},
        "same OT 16 [0.1, 0.1] KVP=80 ExposureTime=12 ImageAndFluoroscopyAreaDoseProduct=1.5 "
        "RelativeXRayExposure=25 BodyPartExamined=HAND ViewPosition=AP "},
};

// Values of the type US are numbers and go through GetInt. Where the image has no value, the
// callers expect an empty text.
QString TextOf(const QString& file, DicomTag tag)
{
    TDicomObject image;
    image.LoadFromFile(file);
    const TDataset& data = image.Data();
    return DicomDictVR(tag) == VR::US ? QString::number(data.GetInt(tag)) : data.GetString(tag);
}

// Runs the scanner with a shell script as the maker's program. A test lays files in new, the
// script copies them to images, and what the scanner makes of them is seen in files and
// patientOfFiles. Types 1 and 7 also use the folder jobs.
class Makers : public Scanner
{
protected:
    Makers()
    {
        for (const char* folder : {"new", "jobs"})
            QDir().mkpath(Path(folder));
        // The script goes to its own folder first, so its relative paths hold wherever it is
        // started. The redirection covers the whole loop, so a start without arguments empties the
        // file of the start before. cp comes last and decides the exit code.
        WriteNow("scan.sh",
            "cd \"${0%/*}\"\n"
            "for argument; do printf '%s|' \"$argument\"; done >arguments\n"
            "[ -f jobs/vsjob001.ini ] && mv jobs/vsjob001.ini job\n"
            "cp new/* images\n");
        WriteNow("vista.ini", "[Scanner]\r\nImagePath=" + Path("images").toUtf8() + "\r\n");
        QByteArray settings;
        for (const char* type : {"1", "7"})
            settings +=
                QString("[%1]\r\nVistaScanEasyApp=%2 /quiet\r\nVistaScanEasyJobs=%3\r\nIniFile=%4\r\n")
                    .arg(type, Path("scan.sh"), Path("jobs"), Path("vista.ini"))
                    .toUtf8();
        ConfigFiles(GetExeDir()).Write("Config/XRay.ini", settings);
        ConfigFiles(GetExeDir())
            .Write(
                "Config/FTPCLient.ini", "[Server]\r\nReadDoseData=0\r\nFTPFileName=pub\\GEN50RFT_A.xml\r\n");
        order.patient.patientName = "O,Neil^Ann \"Eve";
    }

    // Settings are kept by type, so folder and program are set for the type just chosen. A test
    // that calls scanner.Scan itself has to fetch them with GetScannerSetup afterwards.
    void SetType(int type)
    {
        ScanConfig().ScannerType = type;
        ScanConfig().SettingsOf(type).ImagePath = Path("images");
        ScanConfig().SettingsOf(type).ScanExePath = Path("scan.sh");
    }
    QByteArray Read(const QString& name) const
    {
        QFile file(Path(name));
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray("no file");
    }
    // One that serves several patients.
    bool StartOpenProgram()
    {
        SetType(12);
        // exec lets sleep take the shell's place, so stopping the program leaves no child running.
        // The script doesn't change its folder, so it has to be started in the one where started
        // is looked for.
        WriteNow("scan.sh", "touch started; exec sleep 60");
        order.scanner = GetScannerSetup();
        scanner.Scan(order);
        return WaitFor([this] { return QFile::exists(Path("started")); });
    }
    void LeaveImage(const QString& name) const
    {
        // 2 x 1 pixels of 2 bytes are the 4 bytes of abcd. The size is written first, as raw
        // pixels can't be read without it.
        WriteNow("images/" + name + ".ini", "Width=2\r\nHeight=1\r\n");
        Write("images/" + name + ".dat", "abcd");
    }
    // What the next program leaves.
    void Prepare(const Maker& maker) const
    {
        for (const QFileInfo& file : QDir(Path("new")).entryInfoList(QDir::Files))
            QFile::remove(file.filePath());
        ASSERT_TRUE(QFile::copy(Path("picture." + maker.picture), Path("new/" + maker.imageName)));
        for (const SideFileContent& side : maker.sideFiles)
            WriteNow("new/" + side.name, side.content);
    }
};

// Scans once for each row and imports the same picture again from its backup, as both ways must
// give the same image. A single run of Python judges them at the end.
TEST_F(Makers, BringTheirImages)
{
    const QString sample = SampleFile("compression/RG3_UNC.dcm");
    REQUIRE_SAMPLE(sample);
    RunPython(kMakePictures, {sample, Path("")});
    ScanConfig().InvertImage = true;
    // Lies between the 0.025 mm of type 7, whose 300 x 200 pixels come out as 150 x 100 of 0.05
    // mm, and the 0.043 mm of type 1, which keeps its size.
    ScanConfig().Quarter00PixSize = 0.03;
    QStringList images{Path("picture.dcm")};
    for (const Maker& maker : kMakers) {
        SCOPED_TRACE(maker.type);
        SetType(maker.type);
        Prepare(maker);
        QDir(Path("images")).removeRecursively(); // as in a fresh installation
        Scan();
        ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
        const QString arguments =
            maker.arguments.contains("%1") ? maker.arguments.arg(Path("images")) : maker.arguments;
        EXPECT_EQ(QString::fromUtf8(Read("arguments")), arguments);
        EXPECT_EQ(DicomErrors(files.first()), "");
        EXPECT_EQ(QDir(Path("images")).entryList(QDir::Files), QStringList());
        images += files.first();

        files.clear();
        // This has to be the backup that the row's scan has just made, so the list must begin with
        // the newest.
        scanner.ImportBackup(order, ListBackups().front());
        ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
        ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
        images += files.first();
    }
    for (const ScannerKind& kind : ScannerKinds())
        EXPECT_TRUE(std::ranges::count(kMakers, kind.type, &Maker::type)) << kind.name << " lacks a row here";
    const QStringList found = QString::fromUtf8(RunPython(kCompare, images)).split('\n');
    for (std::size_t i = 0; i < kMakers.size(); ++i) {
        EXPECT_EQ(found[2 * i].toStdString(), (kMakers[i].result + " O,Neil^Ann \"Eve 7").toStdString());
        EXPECT_EQ(found[2 * i + 1], found[2 * i]) << "from the backup: " << kMakers[i].type;
    }
    EXPECT_EQ(answers.Texts(), QStringList());
}

TEST_F(Makers, RawPixelsNeedTheirSize)
{
    constexpr int kVarian = 2;
    constexpr int kTwain = 12;
    constexpr int kVidar = 13;
    constexpr int kUsualLength = 1536 * 1920 * 2;
    // The length is checked in both directions. 3072 bytes more are one line of 1536 pixels, and
    // then the usual size no longer counts. -3 x -2 has the product 6, which would fit the 12
    // bytes, so the signs matter. A line count of x can't be read and leaves the usual 1920, hence
    // 3 x 1920. One byte a pixel is refused although 3 x 2 would fit the 6 bytes.
    const struct
    {
        int type;
        int length;
        QByteArray sideFile; // none when empty
        QString problem;     // none: the image comes
    } kCases[] = {
        {kVarian, kUsualLength, {}, {}},
        {kVarian, kUsualLength + 3072, {}, "Its size isn't known."},
        {kVarian, 8, "ColsPerFrame=2\nLinesPerFrame=1\n", "It holds more pixels than 2 x 1."},
        {kVarian, 12, "ColsPerFrame=-3\nLinesPerFrame=-2\n", "Its size isn't known."},
        {kVidar, 12, "[ImageParams]\nColsPerFrame=3\nLinesPerFrame=2\nBitsPerPixel=40\n",
            "Its pixels have an impossible depth."},
        {kVarian, 6, {}, "It holds fewer pixels than 1536 x 1920."},
        {kVarian, 6, "ColsPerFrame=3\nLinesPerFrame=x\n", "It holds fewer pixels than 3 x 1920."},
        {kTwain, 6, "Width=3\nHeight=2\nBytesPerPixel=1\n",
            "Only images with 2 bytes a pixel are supported."},
    };
    for (const auto& [type, length, sideFile, problem] : kCases) {
        SetType(type);
        WriteNow("new/a.dat", QByteArray(length, 'x'));
        sideFile.isEmpty() ? void(QFile::remove(Path("new/a.ini"))) : WriteNow("new/a.ini", sideFile);
        Scan();
        EXPECT_EQ(files.size(), problem.isEmpty()) << length;
        EXPECT_TRUE(LastMessage().endsWith(problem)) << LastMessage().toStdString();
    }
}

// The program was told of this study, but its file may come from another one.
TEST_F(Makers, OrexNamesOtherStudiesAndSignedPixels)
{
    constexpr char kMake[] = R"(
import pydicom, sys
image = pydicom.dcmread(sys.argv[1])
image.PixelData = (image.pixel_array - 1500).astype('int16').tobytes()
image.AccessionNumber = sys.argv[3]
request = pydicom.Dataset()
request.AccessionNumber = sys.argv[3]
request.RequestedProcedureID = 'P1'
image.RequestAttributesSequence = [request]
image.save_as(sys.argv[2])
)";
    SetType(6);
    // A1 is the number of the order, so the request stays; B2 belongs to another study, so its
    // request has to go.
    for (const auto& [accessionNumber, requests] : {std::pair("A1", 1), std::pair("B2", 0)}) {
        RunPython(kMake, {PydicomFile("CT_small.dcm"), Path("new/a.dcm"), accessionNumber});
        Scan();
        ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
        // Checks the window against the rescaled values. Read as unsigned, a pixel of -1500 would
        // be 64036, and a window worked out from that wouldn't fit.
        EXPECT_EQ(
            RunPython(
                "import pydicom, sys\n"
                "d = pydicom.dcmread(sys.argv[1])\n"
                "values = d.pixel_array * float(d.RescaleSlope) + float(d.RescaleIntercept)\n"
                "print(len(d.get('RequestAttributesSequence', [])),\n"
                "      values.min() < d.WindowCenter < values.max(), d.WindowWidth < 2 * (values.max() - values.min()))",
                files)
                .trimmed(),
            QByteArray::number(requests) + " True True")
            << accessionNumber;
    }
}

TEST_F(Makers, CompressedFilesAreExpanded)
{
    const QString sample = SampleFile("compression/RG3_JPLL.dcm");
    REQUIRE_SAMPLE(sample);
    SetType(6);
    ASSERT_TRUE(QFile::copy(sample, Path("new/a.dcm")));
    Scan();
    ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
    EXPECT_EQ(RunPython("import pydicom, sys\n"
                        "a, b = (pydicom.dcmread(f).pixel_array for f in sys.argv[1:])\n"
                        "print((a == b).all())",
                  {files.first(), SampleFile("compression/RG3_UNC.dcm")})
                  .trimmed(),
        "True");
}

// One program stays open while the orders change. The steps build on each other: an image for the
// same patient, a change while the last image is unfinished, an announcement while nobody scans,
// and a new order that finds an image already there.
TEST_F(Makers, OneProgramServesSeveralPatients)
{
    ASSERT_TRUE(StartOpenProgram());
    EXPECT_FALSE(scanner.CanTurnTo(order)) << "the same patient: he cancels";
    LeaveImage("a");
    // The message of another maker is refused, and the image is collected when the right one
    // comes.
    EXPECT_FALSE(scanner.TakeMessage("WM_ALARA", 0, 0));
    EXPECT_TRUE(scanner.TakeMessage("WM_VARIAN", 0, 0));
    ASSERT_TRUE(WaitFor([this] { return files.size() == 1; }));
    EXPECT_EQ(patientOfFiles, order.patient.patientName);

    // An unfinished file of four zero bytes has its full length, so only the content tells whether
    // the scanner waited. value(0) gives an empty name when nothing has come, so the check fails
    // without a crash.
    const auto isWhole = [this] {
        QFile file(files.value(0));
        return file.open(QFile::ReadOnly) && file.readAll().contains("abcd");
    };
    LeaveImage("last");
    WriteNow("images/last.dat", QByteArray(4, 0)); // its program is still writing
    files.clear();
    order.patient.patientName = "Next";
    for (int click = 0; click < 2; ++click)
        scanner.Scan(order);
    QTest::qWait(300);
    WriteNow("images/second.ini", "Width=2\r\nHeight=1\r\n"); // its image comes later
    LeaveImage("last");
    LeaveImage("b"); // the next one's follows at once
    scanner.TakeMessage("WM_VARIAN", 0, 0);
    // By the time the order has changed, the image last must have been delivered whole and to the
    // patient before. Image b then goes to Next.
    ASSERT_TRUE(WaitFor([this] { return scanner.GetOrder()->patient.patientName == "Next"; }));
    EXPECT_TRUE(isWhole());
    EXPECT_NE(patientOfFiles, "Next");
    ASSERT_TRUE(WaitFor([this] { return patientOfFiles == "Next"; }));
    EXPECT_EQ(answers.Texts(), QStringList()) << "after a double click";
    files.clear();
    Write("images/second.dat", "abcd");
    scanner.TakeMessage("WM_VARIAN", 0, 0);
    EXPECT_TRUE(WaitFor([this] { return files.size() == 1; })) << LastMessage().toStdString();
    scanner.Cancel();
    EXPECT_FALSE(scanner.GetOrder());

    int announced = 0;
    QObject::connect(&scanner, &TScanner::ImagesAnnounced, [&] { ++announced; });
    EXPECT_TRUE(scanner.TakeMessage("WM_VARIAN", 0, 0));
    EXPECT_EQ(announced, 1) << "another computer's program may have images while nobody scans";

    LeaveImage("c");
    WriteNow("images/c.dat", QByteArray(4, 0)); // its program is still writing
    files.clear();
    const TMessageAnswers user({Answer::Yes}); // it is his
    // The marker of the first program would make StartOpenProgram return before the second one
    // runs.
    ASSERT_TRUE(QFile::remove(Path("started")));
    ASSERT_TRUE(StartOpenProgram());
    LeaveImage("c");
    ASSERT_TRUE(WaitFor([this] { return files.size() == 1; })) << "before the next exposure";
    EXPECT_TRUE(isWhole());
    scanner.Cancel();
}

TEST_F(Makers, FurtherPagesAreToldOf)
{
    SetType(kGeneric);
    // a.tif has a page of 40 x 30 and a small one of 4 x 3; b.tif has a further page of full size.
    // One image comes from each file, so the user must hear of b.tif, where a real page is left
    // out, but not of a mere preview.
    RunPython("import sys; from PIL import Image; page = Image.new('I;16', (40, 30), 999)\n"
              "small = page.resize((4, 3))\n"
              "page.save(sys.argv[1] + 'a.tif', save_all=True, append_images=[small])\n"
              "page.save(sys.argv[1] + 'b.tif', save_all=True, append_images=[small, page])",
        {Path("new/")});
    Scan();
    EXPECT_EQ(files.size(), 2);
    EXPECT_TRUE(LastMessage().contains("b.tif") && !LastMessage().contains("a.tif"))
        << LastMessage().toStdString();
}

TEST_F(Makers, ImagesThatHaveComeMayBeAnnouncedLate)
{
    SetType(12);
    WriteNow("scan.sh",
        "cd \"${0%/*}/images\"; for i in a b; do printf 'Width=2\\nHeight=1\\n' >$i.ini; printf abcd >$i.dat; done");
    Scan();
    EXPECT_EQ(files.size(), 2);
    for (const int messages : {0, 0, 1}) { // after the third news an image is missing
        order.scanner.program.clear();
        scanner.Scan(order);
        ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
        EXPECT_EQ(answers.Texts().size(), messages) << LastMessage().toStdString();
    }
}

// Its program gives no sign of being at work.
TEST_F(Makers, NextPatientDoesntGetThePictureThatIsBeingTaken)
{
    SetType(12);
    // The program holds its picture back until the file go appears, so the test decides when it
    // comes.
    WriteNow("scan.sh",
        "touch started; until [ -f go ]; do sleep 0.1; done; printf 'Width=2\\nHeight=1\\n' >images/a.ini; printf abcd >images/a.dat");
    const QString first = order.patient.patientName;
    const TMessageAnswers user({Answer::No});
    order.scanner = GetScannerSetup();
    scanner.Scan(order);
    ASSERT_TRUE(WaitFor([this] { return QFile::exists(Path("started")); }));
    order.patient.patientName = "Next";
    scanner.Scan(order);
    // The second order brings up one question, and the No keeps the picture for the first patient.
    // Only then is go written, so the picture can't arrive before the question.
    ASSERT_TRUE(WaitFor([&] { return user.Texts().size() == 1; }));
    WriteNow("go", {});
    ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
    EXPECT_EQ(files.size(), 1);
    EXPECT_EQ(patientOfFiles, first);
}

// The workstation was started anew while the program stayed open.
TEST_F(Makers, AnnouncedImagesDontBringEarlierOnes)
{
    SetType(12);
    // The user says No in both cases. With NewestWanted the new image is still taken, with
    // Doubtful that one is left out as well.
    for (const auto& [found, images] :
        {std::pair(FoundImages::NewestWanted, 1), {FoundImages::Doubtful, 0}}) {
        LeaveImage("earlier");
        SetFileDateTime(Path("images/earlier.dat"), QDateTime::currentDateTime().addSecs(-600));
        LeaveImage("new");
        const TMessageAnswers user({Answer::No});
        files.clear();
        order.scanner = GetScannerSetup();
        order.scanner.program.clear();
        order.found = found;
        scanner.Scan(order);
        ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
        EXPECT_EQ(user.Texts().size(), 1);
        EXPECT_EQ(files.size(), images);
    }
}

// What a program has written for nobody yet belongs to the patient before, whatever is set up by then.
TEST_F(Makers, FormerPatientKeepsWhatWasntAnnounced)
{
    ASSERT_TRUE(StartOpenProgram());
    LeaveImage("a");
    const QString first = order.patient.patientName;
    // Fetches the setup anew at each change, as the type may be another by then. GetOrder is empty
    // when nobody scans, so it is tested before its patient is read.
    const auto turnTo = [this](const QString& name) {
        order.patient.patientName = name;
        order.scanner = GetScannerSetup();
        scanner.Scan(order);
        return WaitFor([&] { return scanner.GetOrder() && scanner.GetOrder()->patient.patientName == name; });
    };
    ASSERT_TRUE(turnTo("Second"));
    EXPECT_EQ(patientOfFiles, first);
    LeaveImage("b");
    // The new setup has another type and another folder, but b lies in images, the folder of the
    // order before. It has to be collected from there.
    SetType(15);
    ScanConfig().SettingsOf(15).ImagePath = Path("jobs");
    QFile::remove(Path("started"));
    ASSERT_TRUE(turnTo("Third"));
    EXPECT_EQ(patientOfFiles, "Second");
    EXPECT_EQ(files.size(), 1);
    EXPECT_TRUE(WaitFor([this] { return QFile::exists(Path("started")); })) << "the other scanner's program";
    EXPECT_EQ(answers.Texts(), QStringList());
    scanner.Cancel();
}

TEST_F(Makers, FormerSideFilesTellNothing)
{
    // Two bytes a pixel: 1536 x 1920 gives the usual length of type 2, which can be read without a
    // side file.
    const auto bytes = [](int columns, int rows) { return QByteArray(columns * rows * 2, '\1'); };
    // The side file lies in images before the program starts, and the image comes without one. The
    // value must then be the image's own or the usual one: 1536 columns and not 1000, and the
    // sample's 120 kV and not the generator's 100. An empty value means that none may be written.
    const struct
    {
        int type;
        QString sideFile;
        QByteArray content; // of an earlier patient
        QString image;
        QByteArray pixels;
        DicomTag tag;
        QString value; // of the new image
    } kCases[] = {
        {4, "dx.ini", kExposure, "dx.tif", MakeTiff({}), tag::KVP, ""},
        {2, "a.ini", "ColsPerFrame=1000\nLinesPerFrame=1000\n", "a.dat", bytes(1536, 1920), tag::Columns,
            "1536"},
        {2, "a.txt", "Knee", "a.dat", bytes(1536, 1920), tag::BodyPartExamined, ""},
        {3, "Bodypart.dat", "Knee", "a.dcm", {}, tag::BodyPartExamined, ""},
        {8, "GEN50RFT_A.xml", kGeneratorFile, "a.dcm", {}, tag::KVP, "120"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.sideFile.toStdString());
        SetType(c.type);
        QDir(Path("new")).removeRecursively();
        QDir().mkpath(Path("new"));
        if (c.pixels.isEmpty())
            ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), Path("new/" + c.image)));
        else
            WriteNow("new/" + c.image, c.pixels);
        Write("images/" + c.sideFile, c.content);
        const auto tellsOf = [&](const QString& road) {
            ASSERT_EQ(files.size(), 1) << road.toStdString() << LastMessage().toStdString();
            EXPECT_EQ(TextOf(files.first(), c.tag), c.value) << road.toStdString();
        };
        Scan();
        tellsOf("new");
        files.clear();
        // The backup must not hold the former side file either, or the import would bring its
        // value back.
        scanner.ImportBackup(order, ListBackups().front());
        ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
        tellsOf("from the backup");
        QFile::remove(Path("images/" + c.sideFile));
    }
}

// Where the program runs on another computer, nobody clears the folder before it begins.
TEST_F(Makers, OldFilesAreAskedAbout)
{
    constexpr int kDay = 24 * 60 * 60;
    const struct
    {
        int type;
        QString oldFile;
        QByteArray content;
        QString image;
        QByteArray pixels; // else those of a DICOM file
        DicomTag tag;
        QString values[2]; // of the new image, when the user says no and yes
        int images[2] = {1, 1};
        int questions = 1;
    } kCases[] = {
        {4, "dx.ini", kExposure, "dx.tif", MakeTiff({}), tag::KVP, {"", "80"}},
        {3, "Bodypart.dat", "KNEE", "a.dcm", {}, tag::BodyPartExamined, {"", "KNEE"}},
        {2, "a.ini", "ColsPerFrame=2\nLinesPerFrame=1\n", "a.dat", "abcd", tag::Columns, {"2", "2"}, {1, 1},
            0},
        {4, "a.tif", MakeTiff({.columns = 1}), "dx.tif", MakeTiff({}), tag::Columns, {"3", "1"}, {1, 2}},
    };
    // The old file is a day older than the image, so the user decides whether it counts. The size
    // file of type 2 is used without a question, as the 4 bytes of abcd can't be read without its
    // 2 x 1. In the last case the old file is itself an image: Yes brings two, the one with 1
    // column first.
    for (const auto& c : kCases)
        for (const bool isWanted : {false, true}) {
            SCOPED_TRACE(c.oldFile.toStdString() + (isWanted ? ", wanted" : ""));
            SetType(c.type);
            // With no program to start, the scanner can't tell by the start which files are new,
            // and the times of the files have to serve.
            ScanConfig().SettingsOf(c.type).ScanExePath = QString();
            if (c.pixels.isEmpty())
                ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), Path("images/" + c.image)));
            else
                WriteNow("images/" + c.image, c.pixels);
            SetFileDateTime(Path("images/" + c.image), QDateTime::currentDateTime().addSecs(-5));
            WriteNow("images/" + c.oldFile, c.content);
            SetFileDateTime(Path("images/" + c.oldFile), QDateTime::currentDateTime().addSecs(-kDay));
            const TMessageAnswers user({isWanted ? Answer::Yes : Answer::No});
            Scan();
            ASSERT_EQ(files.size(), c.images[isWanted]);
            EXPECT_EQ(TextOf(files.first(), c.tag), c.values[isWanted]);
            EXPECT_EQ(user.Texts().size(), c.questions) << user.Texts().join('\n').toStdString();
            QDir(Path("images")).removeRecursively();
            QDir().mkpath(Path("images"));
        }
}

// Each of them once came to the image as something else.
TEST_F(Makers, ValuesComeAsTheyWereWritten)
{
    // The micro sign is UTF-8 here, and in the second case a byte order mark stands before the
    // first key. FF 3F is 16383 with the low byte first, too much for the 12 bits that type 10 has
    // in kMakers, so 16 are stored. 0.4 ms is no whole number of milliseconds, so ExposureTime
    // stays empty and ExposureTimeInuS gets 400, while 12.4 mA is given as 12.
    const struct
    {
        int type;
        QString image;
        QByteArray pixels;
        QByteArray sideFile;
        DicomTag tag;
        QString value;
    } kCases[] = {
        {2, "a.dat", "abcd", "ColsPerFrame=2\nLinesPerFrame=1\nPixelSize[µm]=100\n", tag::PixelSpacing,
            "0.1\\0.1"},
        {2, "a.dat", "abcd",
            "\xEF\xBB\xBF"
            "ColsPerFrame=2\nLinesPerFrame=1\n",
            tag::Columns, "2"},
        {10, "a.dat", "\xFF\x3F", "ImgCols=1\nImgRows=1\n", tag::BitsStored, "16"},
        {4, "a.tif", MakeTiff({}), "[Duration msec]\n0.4\n", tag::ExposureTime, ""},
        {4, "a.tif", MakeTiff({}), "[Duration msec]\n0.4\n", tag::ExposureTimeInuS, "400"},
        {4, "a.tif", MakeTiff({}), "[Current mA]\n0.4\n", tag::XRayTubeCurrentInuA, "400"},
        {4, "a.tif", MakeTiff({}), "[Current mA]\n12.4\n", tag::XRayTubeCurrent, "12"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.sideFile.toStdString());
        SetType(c.type);
        WriteNow("new/" + c.image, c.pixels);
        WriteNow("new/a.ini", c.sideFile);
        Scan();
        ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
        EXPECT_EQ(TextOf(files.first(), c.tag), c.value);
        QFile::remove(Path("new/" + c.image));
    }
}

TEST_F(Makers, AProgramThatRunsFindsItsJob)
{
    SetType(1);
    ScanConfig().SettingsOf(1).ManufacturerModelName = "VistaNet";
    // The mark of a running program: the scanner then leaves a job file for it instead of starting
    // it.
    WriteNow("jobs/running.dat", {});
    order.scanner = GetScannerSetup();
    scanner.Scan(order);
    ASSERT_TRUE(WaitFor([this] { return QFile::exists(Path("jobs/vsjob001.ini")); }));
    EXPECT_EQ(Read("jobs/vsjob001.ini"),
        "[Parameter]\r\nIdentifierString=Korvujob\r\nJobName=Job1\r\nScanmode=-2\r\nAutoclose=1\r\n"
        "DeviceType=Imda\r\nDeviceName=VistaNet\r\n");
    WriteNow("images/a.dat", "[ImageInfo]\r\nPixel_X=2\r\nPixel_Y=1\r\nBitsPerPixel=16\r\n");
    WriteNow("images/a.xyz", "abcd");
    // The job's disappearance tells the scanner that the program is done with it, so the image has
    // to lie in the folder before.
    QFile::remove(Path("jobs/vsjob001.ini"));
    ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
    EXPECT_EQ(files.size(), 1) << LastMessage().toStdString();
    EXPECT_FALSE(QFile::exists(Path("arguments"))) << "it was started again";

    // The mark alone would make the scanner leave a job for a program that no longer runs. After
    // ForgetRunningVistaScan it doesn't count, and the program is started and writes arguments.
    WriteNow("jobs/running.dat", {});
    ForgetRunningVistaScan(); // the computer has lost its power meanwhile
    Scan();
    EXPECT_TRUE(QFile::exists(Path("arguments")));
}

TEST_F(Makers, OrexIsToldThePatientInTheWayOfItsVersion)
{
    order.patient.patientName = "DOE^JOHN";
    order.patient.patientID = "4711";
    order.patient.birthDate = QDate(1970, 3, 1);
    order.patient.sex = 'm';
    // Without a version the longer form is used. 2.4 has one leading 1 instead of two and the
    // accession number before the birth date.
    const std::pair<const char*, const char*> kCases[] = {
        {"", "1,1,DOE,JOHN,4711,19700301,M,A1"},
        {"2.5.1", "1,1,DOE,JOHN,4711,19700301,M,A1"},
        {"2.4", "1,DOE,JOHN,4711,A1,19700301,M"},
    };
    for (const auto& [version, argument] : kCases) {
        order.scanner.version = version;
        EXPECT_EQ(FindScannerDriver(6)->call(order).arguments, QStringList(argument)) << version;
    }
}

TEST_F(Makers, MayFail)
{
    constexpr int kVistaScan = 1;
    // nullptr leaves no script at all, and $$ is the shell itself, which dies by a signal. What a
    // failing program writes to its error output has to reach the user. The last one runs until it
    // is cancelled.
    const struct
    {
        const char* program;
        QString message; // empty: the user has to cancel
    } kCases[] = {
        {nullptr, "Cannot start program"},
        {"kill -9 $$", "The program has crashed."},
        {"echo no film >&2; exit 1", "no film"},
        {"touch jobs/running.dat; exec sleep 60", ""},
    };
    SetType(kVistaScan);
    for (const auto& [program, message] : kCases) {
        SCOPED_TRACE(message.toStdString());
        QFile::remove(Path("scan.sh"));
        if (program)
            WriteNow("scan.sh", program);
        order.scanner = GetScannerSetup();
        scanner.Scan(order);
        if (message.isEmpty()) {
            ASSERT_TRUE(WaitFor([this] { return QFile::exists(Path("jobs/running.dat")); }));
            scanner.Cancel();
        }
        ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
        EXPECT_TRUE(LastMessage().contains(message)) << LastMessage().toStdString();
        EXPECT_EQ(QDir(Path("jobs")).entryList(QDir::Files), QStringList())
            << "the next patient would get it";
    }
}

TEST_F(Makers, TwainTakesAPictureFromAnyScannerOfTheSystem)
{
    SetType(12);
    ScanConfig().SettingsOf(12).ScanExePath = SourceFile("resources/Scanning/ScanRaw");
    // SANE reads its configuration from SANE_CONFIG_DIR, and dll.conf lists the backends to load.
    // With test alone, no real scanner is needed.
    WriteNow("dll.conf", "test\n");
    qputenv("SANE_CONFIG_DIR", Path("").toUtf8());
    // 300 dpi make pixels of 25.4 / 300 = 0.0846667 mm, so 1181 lines and 944 columns are about
    // 100 x 80 mm. The grid is black and white, hence just the values 0 and 65535.
    qputenv("KORVU_SCAN_OPTIONS", "-d test:0 --mode Gray --depth 16 --resolution 300 --test-picture Grid");
    Scan();
    qunsetenv("KORVU_SCAN_OPTIONS");
    ASSERT_EQ(files.size(), 1) << LastMessage().toStdString();
    EXPECT_EQ(
        RunPython("import numpy, pydicom, sys\n"
                  "d = pydicom.dcmread(sys.argv[1])\n"
                  "print(d.pixel_array.shape, numpy.unique(d.pixel_array), d.BitsStored, d.PixelSpacing[0])",
            files)
            .trimmed(),
        "(1181, 944) [    0 65535] 16 0.0846667");
}

// The generator's own server
class Generator : public Makers
{
protected:
    // The program leaves only an image with 120 kV of its own, while the generator's file with 100
    // kV lies on the server. The voltage in the result so shows which source was used.
    Generator()
    {
        SetType(8);
        QDir().mkpath(Path("ftp/pub"));
        WriteNow("ftp/pub/GEN50RFT_A.xml", kGeneratorFile);
        EXPECT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), Path("new/a.dcm")));
        auto& settings = Config<TFtpClientConfig>();
        settings.ReadDoseData = true;
        settings.FTPUSER = "qam7";
        settings.FTPPSW = "secret";
    }
    QString ScanVoltage()
    {
        Scan();
        return files.isEmpty() ? "no image" : TextOf(files.first(), tag::KVP);
    }
};

TEST_F(Generator, TellsTheExposure)
{
    QTcpServer port; // finds a free one
    ASSERT_TRUE(port.listen(QHostAddress::LocalHost));
    const QString number = QString::number(port.serverPort());
    port.close();
    QProcess server;
    server.start("/usr/bin/python3",
        {"-m", "pyftpdlib", "-i", "127.0.0.1", "-p", number, "-d", Path("ftp"), "-u", "qam7", "-P",
            "secret"});
    const auto end = qScopeGuard([&] {
        server.kill();
        server.waitForFinished();
    });
    ASSERT_TRUE(WaitFor([&] {
        QTcpSocket socket;
        socket.connectToHost(QHostAddress::LocalHost, number.toUShort());
        return socket.waitForConnected(100);
    })) << "python3-pyftpdlib";
    Config<TFtpClientConfig>().FTPHOST = "127.0.0.1:" + number;
    for (const char* mode : {"A", "p"}) {
        Config<TFtpClientConfig>().FTPMode = mode;
        EXPECT_EQ(ScanVoltage(), "100") << mode << LastMessage().toStdString();
    }
    EXPECT_FALSE(Read("Config/FTPCLient.log").contains("secret"));
    // The file holds the password, so other users of the computer may not read it.
    EXPECT_FALSE(QFile::permissions(GetExeDir() + "Config/FTPCLient.ini") & QFile::ReadOther);

    // The name differs only in its case, and the server doesn't find it. The image must still
    // come, with its own voltage and a message.
    Config<TFtpClientConfig>().FTPFileName = "pub/gen50rft_a.xml";
    EXPECT_EQ(ScanVoltage(), "120") << "as the scanner's program wrote it";
    EXPECT_TRUE(LastMessage().contains("File not found")) << LastMessage().toStdString();
}

TEST_F(Generator, MayNeverAnswer)
{
    // The system completes the connection for a listening socket, but nothing replies. The scanner
    // has to give up by itself and deliver the image without the generator's values.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    Config<TFtpClientConfig>().FTPHOST = QString("127.0.0.1:%1").arg(silent.serverPort());
    EXPECT_EQ(ScanVoltage(), "120");
    EXPECT_TRUE(LastMessage().startsWith("Could not read exposure datafile")) << LastMessage().toStdString();
}

// Programs on other computers leave it in the folder, and may be late.
TEST_F(Generator, LeavesItsFileBesideTheImages)
{
    Config<TFtpClientConfig>().ReadDoseData = false;
    ScanConfig().SettingsOf(8).ScanExePath = QString();
    // Files written close together belong together: 20 s before the image or 5 s after it is
    // accepted without a question, but at 600 s the user decides. Cancel stands where no question
    // is expected.
    const struct
    {
        int age; // of the file, in seconds before that of the image
        Answer answer;
        const char* voltage;
        int questions;
    } kCases[] = {
        {20, Answer::Cancel, "100", 0},
        {-5, Answer::Cancel, "100", 0},
        {600, Answer::No, "120", 1},
        {600, Answer::Yes, "100", 1},
    };
    for (const auto& [age, answer, voltage, questions] : kCases) {
        SCOPED_TRACE(age);
        const TMessageAnswers user({answer});
        const QDateTime time = QDateTime::currentDateTime().addSecs(-60);
        ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), Path("images/a.dcm")));
        SetFileDateTime(Path("images/a.dcm"), time);
        WriteNow("images/GEN50RFT_A.xml", kGeneratorFile);
        SetFileDateTime(Path("images/GEN50RFT_A.xml"), time.addSecs(-age));
        EXPECT_EQ(ScanVoltage(), voltage);
        EXPECT_EQ(user.Texts().size(), questions);
    }
}

// The last image has the values. A backup on another disk still knows which one it was, and whose file.
TEST_F(Generator, IsKnownFromTheBackup)
{
    // /dev/shm is a file system of its own, so files can't simply be renamed into the backup but
    // have to be copied.
    const QTemporaryDir other("/dev/shm/korvu-backup-XXXXXX");
    ASSERT_TRUE(other.isValid());
    ScanConfig().ImageBackupPath = other.path();
    Config<TFtpClientConfig>().ReadDoseData = false;
    ScanConfig().SettingsOf(8).ScanExePath = QString();
    const QDateTime time = QDateTime::currentDateTime().addSecs(-60);
    // a.dcm is younger by 10 s though b.dcm comes later by name, so the time decides which image
    // is the last.
    for (const auto& [name, age] : {std::pair("a.dcm", 0), std::pair("b.dcm", 10)}) {
        ASSERT_TRUE(QFile::copy(PydicomFile("CT_small.dcm"), Path("images/") + name));
        SetFileDateTime(Path("images/") + name, time.addSecs(-age));
    }
    Write("images/GEN50RFT_A.xml", kGeneratorFile);
    // Bears the name of the image a.dcm, but isn't the generator's file and must not be taken for
    // it.
    Write("images/A.xml", "<x/>");
    EXPECT_EQ(ScanVoltage(), "100");
    EXPECT_EQ(files.size(), 2);
    files.clear();
    scanner.ImportBackup(order, ListBackups().front());
    ASSERT_TRUE(WaitFor([this] { return !scanner.IsBusy(); }));
    ASSERT_EQ(files.size(), 2);
    EXPECT_EQ(TextOf(files[0], tag::KVP), "100");
    EXPECT_EQ(TextOf(files[1], tag::KVP), "120");
    EXPECT_EQ(answers.Texts(), QStringList());
}

TEST_F(Generator, SignsItsFile)
{
    // Letters alone give the same character as an empty text. The point does count: 15 gives O and
    // 1.5 gives K.
    const std::pair<const char*, char> kCases[] = {
        {"", '1'}, {"abc", '1'}, {"ABC", '1'}, {"100", 'U'}, {"15", 'O'}, {"1.5", 'K'}};
    for (const auto& [text, character] : kCases)
        EXPECT_EQ(ExposureCheckCharacter(text), character) << text;

    Config<TFtpClientConfig>().ReadDoseData = false;
    // Turning U into u breaks the signature while the values stay the same. The user is asked
    // once, and only his Yes brings the 100 kV.
    WriteNow("new/GEN50RFT_A.xml", QByteArray(kGeneratorFile).replace(">U<", ">u<"));
    for (const auto& [answer, voltage] : {std::pair(Answer::No, "120"), std::pair(Answer::Yes, "100")}) {
        const TMessageAnswers user({answer});
        EXPECT_EQ(ScanVoltage(), voltage);
        EXPECT_EQ(user.Texts().size(), 1);
    }
}

}
