#include "acquisition/drivers/Scanners.h"
#include "acquisition/images/PixelOperations.h"
#include "acquisition/images/RawScan.h"
#include "acquisition/images/SideFile.h"
#include "acquisition/run/ScanLog.h"
#include "foundation/frames/FrameHeader.h"
#include "frame/config/exchange/ScanConfig.h"

#include <QFileInfo>

#include <algorithm>

namespace {

constexpr double kMicrometres = 1000; // in a millimetre

// The lines beside plain pixels. What they lack has a default, which depends on the maker.
class RawHeader
{
public:
    explicit RawHeader(const ScanFile& file)
        : m_file(ReadPixelHeader(file, QStringLiteral(".ini"), SideForm::Lines))
    {
    }

    double Get(const char* key, double missing) const
    {
        const std::optional<double> number = SideNumber(m_file, kNoSection, key);
        if (!number)
            WriteScanLog(QStringLiteral("Could not read %1 from .ini File (using default value %2)")
                             .arg(QString::fromUtf8(key))
                             .arg(missing));
        return number.value_or(missing);
    }

    RawSize GetSize(const char* columns, int missingColumns, const char* rows, int missingRows) const
    {
        const bool isGuessed =
            !SideNumber(m_file, kNoSection, columns) || !SideNumber(m_file, kNoSection, rows);
        return {.columns = int(Get(columns, missingColumns)),
            .rows = int(Get(rows, missingRows)),
            .isGuessed = isGuessed};
    }

    QString GetText(const char* key) const
    {
        return m_file.Value(QLatin1String(kNoSection), QLatin1String(key)).value_or(QString());
    }

private:
    TIniFile m_file;
};

void SetPixelSize(TDataset& image, const RawHeader& header)
{
    const double size = header.Get("PixelSize[µm]", 127) / kMicrometres;
    DescribeSpacing(image, {size, size});
}

void SetBodyPart(TDataset& image, const ScanFile& file)
{
    SetMakersValue(
        image, tag::BodyPartExamined, ReadSideText(file, SideFile(file.path, QStringLiteral(".txt"))));
}

ScannedImage ReadVarian(const ScanFile& file)
{
    const RawHeader header(file);
    ScannedImage image = ReadRawScan(file.path, header.GetSize("ColsPerFrame", 1536, "LinesPerFrame", 1920));
    SetPixelSize(image->Data(), header);
    SetBodyPart(image->Data(), file);
    InvertPixels(image->Data());
    ApplyLineFilter(image->Data());
    return image;
}

ScannedImage ReadSamsung(const ScanFile& file)
{
    const RawHeader header(file);
    RawSize size = header.GetSize("ColsPerFrame", 1536, "LinesPerFrame", 1920);
    size.bitsStored = file.scanner.model == QLatin1String("1012WCA") ? 16 : 14;
    ScannedImage image = ReadRawScan(file.path, size);
    SetPixelSize(image->Data(), header);
    SetBodyPart(image->Data(), file);
    if (ScanConfig().InvertImage)
        InvertPixels(image->Data(), size.bitsStored);
    ApplyLineFilter(image->Data());
    KeepHighValues(image->Data());
    return image;
}

ScannedImage ReadAlara(const ScanFile& file)
{
    const RawHeader header(file);
    RawSize size = header.GetSize("ImgCols", 2172, "ImgRows", 2628);
    size.bitsAllocated = header.Get("BitsAllocated", 16) > 8 ? 16 : 8;
    // Pixels that don't begin with the lowest bit are brighter numbers of more bits.
    size.bitsStored = int(std::max(header.Get("BitsStored", 12), header.Get("HighBit", 11) + 1));
    size.bitsStored = std::min(size.bitsStored, size.bitsAllocated);
    ScannedImage image = ReadRawScan(file.path, size);
    image->Data().SetString(tag::PixelSpacing, header.GetText("PixelSpacing"));
    const double rows = image->Data().GetFloat(tag::PixelSpacing);
    const double columns = image->Data().GetFloat(tag::PixelSpacing, rows, 1);
    image->Data().Remove(tag::PixelSpacing);
    DescribeSpacing(image->Data(), {columns, rows});
    SetBodyPart(image->Data(), file);
    ApplyLineFilter(image->Data());
    KeepHighValues(image->Data());
    return image;
}

ScannedImage ReadTwain(const ScanFile& file)
{
    const RawHeader header(file);
    if (header.Get("BytesPerPixel", 2) != 2)
        throw EAbort(QStringLiteral("Only images with 2 bytes a pixel are supported."));
    RawSize size = header.GetSize("Width", 1536, "Height", 1920);
    size.bitsStored = 14;
    ScannedImage image = ReadRawScan(file.path, size);
    SetPixelSize(image->Data(), header);
    ApplyLineFilter(image->Data());
    KeepHighValues(image->Data());
    return image;
}

ScannedImage ReadVidar(const ScanFile& file)
{
    const TIniFile header = ReadPixelHeader(file, QStringLiteral(".ini"), SideForm::Sections);
    const auto get = [&](const char* key) { return SideNumber(header, "ImageParams", key).value_or(0); };
    const int bits = int(get("BitsPerPixel"));
    ScannedImage image = ReadRawScan(file.path,
        {.columns = int(get("ColsPerFrame")),
            .rows = int(get("LinesPerFrame")),
            .bitsAllocated = bits <= 8 ? 8 : 16,
            .bitsStored = bits});
    DescribeSpacing(image->Data(), QSizeF(get("ResolutionX"), get("ResolutionY")) / kMicrometres);
    KeepHighValues(image->Data());
    return image;
}

const QStringList kRawFiles = {QStringLiteral("*.DAT")};
const QStringList kIniAndText = {QStringLiteral(".ini"), QStringLiteral(".txt")};

}

ScannerDriver VarianScanner()
{
    return {.type = 2,
        .modality = "DX",
        .masks = kRawFiles,
        .sideFiles = kIniAndText,
        .read = ReadVarian,
        .message = "WM_VARIAN"};
}

ScannerDriver SamsungScanner()
{
    return {.type = 9,
        .modality = "DX",
        .masks = kRawFiles,
        .sideFiles = kIniAndText,
        .read = ReadSamsung,
        .message = "WM_VARIAN"};
}

ScannerDriver AlaraScanner()
{
    return {.type = 10,
        .modality = "CR",
        .masks = kRawFiles,
        .sideFiles = kIniAndText,
        .read = ReadAlara,
        .argument = "",
        .message = "WM_ALARA"};
}

ScannerDriver TwainScanner()
{
    return {.type = 12,
        .modality = "DX",
        .masks = kRawFiles,
        .sideFiles = {QStringLiteral(".ini")},
        .read = ReadTwain,
        .message = "WM_VARIAN"};
}

ScannerDriver VidarScanner()
{
    return {.type = 13,
        .modality = "OT",
        .masks = kRawFiles,
        .sideFiles = {QStringLiteral(".ini")},
        .read = ReadVidar,
        .argument = ""};
}
