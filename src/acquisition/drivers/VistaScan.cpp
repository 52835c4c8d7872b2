/*
 * Reads the raw pixel files of two kinds of scanner and prepares the start of the program that
 * serves both. Size, depth and spacing come from a header beside the pixels. SetUp must have
 * filled the program and job folder from the settings before Call can write a job. Call and
 * ForgetRunningVistaScan get the path of the running file from one function, so that both mean the
 * same file.
 */
#include "acquisition/drivers/Scanners.h"
#include "acquisition/images/FormerFiles.h"
#include "acquisition/images/PixelOperations.h"
#include "acquisition/images/RawScan.h"
#include "acquisition/images/SideFile.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/frames/FrameHeader.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/exchange/ScanConfig.h"

#include <QFileInfo>
#include <QProcess>

namespace {

constexpr int kVistaScan = 1;
constexpr int kScanX = 7;
const QString kHeader = QStringLiteral(".dat");

// Older programs don't tell the depth.
int GuessBits(const QString& fileName, qint64 pixels)
{
    // A few bytes after the pixels still count as 8 bits: for 100 x 100 pixels, a file of 10004
    // bytes gives 8 and one of 10005 gives 16.
    constexpr qint64 kTrailer = 4;
    return QFileInfo(fileName).size() <= pixels + kTrailer ? 8 : 16;
}

ScannedImage Read(const ScanFile& file)
{
    static constexpr char kInfo[] = "ImageInfo";
    static constexpr SideValue kValues[] = {
        {kInfo, "AvgPix", tag::RelativeXRayExposure},
        {kInfo, "ScannerSerial", tag::DeviceSerialNumber},
    };
    constexpr double kNanometres = 1'000'000; // in a millimetre
    const TIniFile header = ReadPixelHeader(file, kHeader, SideForm::Sections);
    // A number that the header lacks counts as 0. For the depth, this leads to the guess below.
    const auto get = [&](const char* key) { return SideNumber(header, kInfo, key).value_or(0); };
    RawSize size{.columns = int(get("Pixel_X")), .rows = int(get("Pixel_Y"))};
    int bits = int(get("BitsPerPixel"));
    // One factor is widened first, so that the product of a large scan doesn't overflow an int.
    if (bits <= 0)
        bits = GuessBits(file.path, qint64(size.columns) * size.rows);
    size.bitsAllocated = bits <= 8 ? 8 : 16;
    // With 12 bits in the header, both types allocate 16, but only type 7 also states 12 as
    // stored. The other states 16.
    size.bitsStored = file.scanner.type == kScanX || bits <= 8 ? bits : 16;

    ScannedImage image = ReadRawScan(file.path, size);
    // A resolution of 64000 in the header becomes 0.064 mm.
    DescribeSpacing(image->Data(), QSizeF(get("Res_X"), get("Res_Y")) / kNanometres);
    // A header much older than the pixels may stem from an earlier exposure. Its dose and serial
    // number are then left out, though its size and spacing had to be used to read the pixels at
    // all.
    const bool isOfThisExposure = !IsMuchOlder(SideFile(file.path, kHeader), file.path);
    if (isOfThisExposure)
        SetSideValues(image->Data(), header, kValues);
    return image;
}

// Scans with very small pixels are made smaller: they are large and show no more.
ScannedImage ReadScanX(const ScanFile& file)
{
    ScannedImage image = Read(file);
    TDataset& data = image->Data();
    const double width = data.GetFloat(tag::PixelSpacing, 0, 1);
    // Both must be above 0, so an unknown spacing or a limit that isn't set never shrinks a scan.
    const auto isAsSmallAs = [width](double limit) { return width > 0 && limit > 0 && width <= limit; };
    // The limit for two halvings is asked first and wins if both hold. With limits of 0.02 and
    // 0.04, a width of 0.02 gives two halvings, 0.03 gives one and 0.05 none.
    const int halvings = isAsSmallAs(ScanConfig().Quarter01PixSize) ? 2
        : isAsSmallAs(ScanConfig().Quarter00PixSize)                ? 1
                                                                    : 0;
    // Only scans that will be shrunk are rescaled, and before the first halving. The others keep
    // their depth.
    if (halvings > 0)
        ScaleTo12Bits(data);
    for (int i = 0; i < halvings; ++i)
        HalveResolution(data);
    return image;
}

// The program keeps this file while it runs.
QString RunningFile(const ScannerSetup& scanner)
{
    return ResolvePath(scanner.jobFolder + QStringLiteral("/running.dat"));
}

// A program that runs already finds its job in the job folder, so that it needn't be started again.
ScannerCall Call(const ScanOrder& order)
{
    const ScannerSetup& scanner = order.scanner;
    ScannerCall call{.program = scanner.program, .arguments = scanner.options};
    // Without a job folder the program just gets its options, and the call names neither a job
    // file nor a running file.
    if (scanner.program.isEmpty() || scanner.jobFolder.isEmpty())
        return call;
    QStringList job = {QStringLiteral("[Parameter]"), QStringLiteral("IdentifierString=Korvujob"),
        QStringLiteral("JobName=Job1"), QStringLiteral("Scanmode=-2"), QStringLiteral("Autoclose=1")};
    // Type 7 shares this function, so the model alone wouldn't be enough to decide.
    if (scanner.type == kVistaScan && scanner.model == QLatin1String("VistaNet"))
        job << QStringLiteral("DeviceType=Imda") << QStringLiteral("DeviceName=VistaNet");
    call.jobFile = ResolvePath(scanner.jobFolder + QStringLiteral("/vsjob001.ini"));
    call.runningFile = RunningFile(scanner);
    WriteTextFile(call.jobFile, job);
    return call;
}

void SetUp(ScannerSetup& scanner)
{
    // Settings are looked up by the number of the scanner type, so both drivers can share this
    // function.
    const auto get = [&](const char* key) {
        return ScanConfig().ReadStringValue(QString::number(scanner.type), QLatin1String(key), {}).trimmed();
    };
    if (const QString command = get("VistaScanEasyApp"); !command.isEmpty()) {
        // Options begin at the first blank followed by a slash, so blanks within the path do no
        // harm. "C:/My Scan/app.exe /a /b" gives the path and the options "/a" and "/b". If none
        // is found, left() gets -1 and returns the whole command.
        const qsizetype options = command.indexOf(QLatin1String(" /"));
        scanner.program = PathFromSetting(command.left(options));
        if (options > 0)
            scanner.options = QProcess::splitCommand(command.sliced(options));
    }
    scanner.jobFolder = PathFromSetting(get("VistaScanEasyJobs"));
    const QString iniFile = PathFromSetting(get("IniFile"));
    if (iniFile.isEmpty())
        return;
    const TIniFile ini = TIniFile::Load(ResolvePath(iniFile));
    // The folder in the scanner program's own file replaces the one set before, but a missing or
    // blank entry leaves that as it was.
    const auto images = ini.Value(QStringLiteral("Scanner"), QStringLiteral("ImagePath"));
    if (images && !images->trimmed().isEmpty())
        scanner.imageFolder = ResolvePath(images->trimmed());
}

}

void ForgetRunningVistaScan()
{
    if (const ScannerSetup scanner = GetScannerSetup(); !scanner.jobFolder.isEmpty())
        QFile::remove(RunningFile(scanner));
}

ScannerDriver VistaScanScanner()
{
    return {.type = kVistaScan,
        .modality = "CR",
        .masks = {QStringLiteral("*.XYZ")},
        .sideFiles = {QStringLiteral(".txt"), QStringLiteral(".dat")},
        .read = Read,
        .call = Call,
        .setUp = SetUp,
        .leftovers = {QStringLiteral(".bmp"), QStringLiteral(".png")},
        .namesWorkstation = true};
}

// Differs from the other driver in its type, in the reader that may shrink the scan, and in having
// no leftovers.
ScannerDriver ScanXScanner()
{
    return {.type = kScanX,
        .modality = "CR",
        .masks = {QStringLiteral("*.XYZ")},
        .sideFiles = {QStringLiteral(".txt"), QStringLiteral(".dat")},
        .read = ReadScanX,
        .call = Call,
        .setUp = SetUp,
        .namesWorkstation = true};
}
