/*
 * Turns the TIFF files of several X-ray scanners into images and adds what the scanner's side file
 * knows of the exposure. The functions at the end each fill a ScannerDriver with file masks, side
 * file endings and pointers to the functions above, which nothing outside can call by name. A
 * reader loads the TIFF first, since the side file's values are written into the dataset of the
 * loaded image.
 */
#include "acquisition/drivers/Scanners.h"
#include "acquisition/images/SideFile.h"
#include "acquisition/images/TiffScan.h"
#include "foundation/frames/FrameHeader.h"
#include "platform/DataFolder.h"

#include <QFileInfo>

namespace {

const QString kIni = QStringLiteral(".ini");

ScannedImage ReadDeepTiff(const ScanFile& file)
{
    ScannedImage image = ReadTiffScan(file.path);
    const auto bits = image->Data().GetInt(tag::BitsStored);
    // A depth of exactly 8 bits is refused too, while 10 or 12 bits pass.
    if (bits <= 8)
        throw EAbort(QStringLiteral("Invalid Pixel Size: %1 bit data not supported!").arg(bits));
    return image;
}

// The side file knows the detector. What the TIFF file says of its resolution is only made up.
void TakeExposure(TDataset& image, const ScanFile& file)
{
    static constexpr SideValue kValues[] = {
        {kNoSection, "BODY PART EXAMINED", tag::BodyPartExamined},
        {kNoSection, "VIEW POSITION", tag::ViewPosition},
        {kNoSection, "BODY THICKNESS", tag::BodyPartThickness},
        {kNoSection, "KVP", tag::KVP},
        {kNoSection, "CURRENT MA", tag::XRayTubeCurrent},
        {kNoSection, "DURATION MSEC", tag::ExposureTime},
        {kNoSection, "FOCAL SPOT MM", tag::FocalSpots},
        {kNoSection, "FAA MM", tag::DistanceSourceToDetector},
        {kNoSection, "DOSE INDICATOR", tag::RelativeXRayExposure, 10},
        {kNoSection, "DOSE DGY*CM*CM", tag::ImageAndFluoroscopyAreaDoseProduct},
        {kNoSection, "SPEED MM/S", tag::ScanVelocity},
        {kNoSection, "RACE", tag::EthnicGroup},
    };
    // Read as bare pairs, which is why the rows above name no section.
    const TIniFile values = ReadSideFile(file, kIni, SideForm::Pairs);
    SetSideValues(image, values, kValues);
    // Removed before the pitch is described, so that the TIFF's figure is gone even if the side
    // file tells no pitch and 0 is passed on.
    image.Remove(tag::PixelSpacing);
    const double pitch = SideNumber(values, kNoSection, "PIXEL PITCH MM").value_or(0);
    DescribeSpacing(image, {pitch, pitch});
}

// The depth is checked before the side file is read, so a shallow image fails without it.
ScannedImage ReadDRConsole(const ScanFile& file)
{
    ScannedImage image = ReadDeepTiff(file);
    TakeExposure(image->Data(), file);
    return image;
}

// Unlike ReadDRConsole, this takes images of any depth that ReadTiffScan delivers.
ScannedImage ReadCrystalLT(const ScanFile& file)
{
    ScannedImage image = ReadTiffScan(file.path);
    TakeExposure(image->Data(), file);
    return image;
}

ScannedImage ReadICRco(const ScanFile& file)
{
    static constexpr SideValue kValues[] = {
        {"Anatomy Info", "KVP", tag::KVP},
        {"Anatomy Info", "MA", tag::XRayTubeCurrent},
        {"CR", "plate dose", tag::RelativeXRayExposure},
    };
    ScannedImage image = ReadTiffScan(file.path);
    TDataset& data = image->Data();
    const TIniFile values = ReadSideFile(file, kIni, SideForm::Sections);
    SetSideValues(data, values, kValues);
    // Here the TIFF's own spacing wins and the side file only fills a gap, the reverse of
    // TakeExposure.
    if (!data.HasValue(tag::PixelSpacing)) {
        const double spacing = SideNumber(values, "Image Info", "Pixel Spacing").value_or(0);
        DescribeSpacing(data, {spacing, spacing});
    }
    return image;
}

// A path that names no file becomes an empty program, but the image folder is still passed as the
// only argument.
ScannerCall CallGeneric(const ScanOrder& order)
{
    const bool isThere = QFileInfo(order.scanner.program).isFile();
    return {.program = isThere ? order.scanner.program : QString(), .arguments = {order.scanner.imageFolder}};
}

// Looks for UI.ini beside the program. Without the program or the value, the result is an empty
// string.
QString FolderOfProgram(const ScannerSetup& scanner)
{
    const QFileInfo program(scanner.program);
    if (!program.isFile())
        return {};
    const TIniFile ini = TIniFile::Load(ResolvePath(program.path() + QStringLiteral("/UI.ini")));
    return ini.Value(QStringLiteral("ScanToFile"), QStringLiteral("Folder")).value_or(QString());
}

}

ScannerDriver GenericScanner()
{
    return {.type = 14,
        .modality = "OT",
        .masks = {QStringLiteral("*.TIF"), QStringLiteral("*.TIFF")},
        .sideFiles = {kIni},
        .read = ReadDeepTiff,
        .call = CallGeneric,
        .otherFolder = FolderOfProgram};
}

// Reads like the generic scanner, but sets a fixed argument in place of a call function.
ScannerDriver MicrotecScanner()
{
    return {.type = 11,
        .modality = "OT",
        .masks = {QStringLiteral("*.TIF")},
        .sideFiles = {kIni},
        .read = ReadDeepTiff,
        .argument = "dx.tif",
        .otherFolder = FolderOfProgram};
}

ScannerDriver DRConsoleScanner()
{
    return {.type = 15,
        .modality = "OT",
        .masks = {QStringLiteral("*.TIF")},
        .sideFiles = {kIni},
        .read = ReadDRConsole,
        .message = "WM_KORVUDRCONSOLE"};
}

ScannerDriver CrystalLTScanner()
{
    return {.type = 4,
        .modality = "DX",
        .masks = {QStringLiteral("*.TIF")},
        .sideFiles = {kIni},
        .read = ReadCrystalLT,
        .argument = "dx.tif"};
}

ScannerDriver ICRcoScanner()
{
    return {.type = 5,
        .modality = "CR",
        .masks = {QStringLiteral("*.icr"), QStringLiteral("*.tif")},
        .sideFiles = {kIni, QStringLiteral(".tif")},
        .read = ReadICRco,
        .argument = "",
        .namesWorkstation = true};
}
