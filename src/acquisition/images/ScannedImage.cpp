#include "acquisition/images/ScannedImage.h"

#include "acquisition/drivers/ScannerDriver.h"
#include "export/TurnImage.h"

void CheckPixels(TDataset& data)
{
    const qint64 rows = data.GetInt(tag::Rows);
    const qint64 columns = data.GetInt(tag::Columns);
    const qint64 allocated = data.GetInt(tag::BitsAllocated);
    const qint64 stored = data.GetInt(tag::BitsStored);
    constexpr int kLongestSide = 0xFFFF;
    if (rows < 1 || rows > kLongestSide || columns < 1 || columns > kLongestSide)
        throw EAbort(QStringLiteral("Its size isn't known."));
    if (data.GetInt(tag::SamplesPerPixel, 1) != 1 || data.GetInt(tag::NumberOfFrames, 1) > 1)
        throw EAbort(QStringLiteral("Only single grey images are supported."));
    if ((allocated != 8 && allocated != 16) || stored < 1 || stored > allocated)
        throw EAbort(QStringLiteral("Its pixels have an impossible depth."));

    TElement* const pixels = data.Find(tag::PixelData);
    const qint64 size = rows * columns * GetPixelSize(data);
    if (!pixels || pixels->IsEncapsulated() || qint64(pixels->GetRawData().size()) < size)
        throw EAbort(QStringLiteral("It holds fewer pixels than it describes."));
    if (const qint64 whole = size + size % 2; pixels->GetRawData().size() > whole)
        pixels->SetRawData(pixels->GetRawData().first(whole));
}

ScannedImage ReadImage(const ScannerDriver& driver, const ScanFile& file)
{
    ScannedImage image = driver.read(file);
    CheckPixels(image->Data());
    return image;
}

ScannedImage MakeScannedImage(const PixelDescription& layout, QByteArray pixels)
{
    auto image = std::make_unique<TDicomObject>();
    TDataset& data = image->Data();
    const bool isInverted = layout.photometricInterpretation == QLatin1String("MONOCHROME1");
    data.SetInt(tag::SamplesPerPixel, 1);
    data.SetString(tag::PhotometricInterpretation, QLatin1String(isInverted ? "MONOCHROME1" : "MONOCHROME2"));
    data.SetInt(tag::Rows, layout.rows);
    data.SetInt(tag::Columns, layout.columns);
    data.SetInt(tag::BitsAllocated, layout.bitsAllocated);
    data.SetInt(tag::BitsStored, layout.bitsStored);
    data.SetInt(tag::HighBit, layout.bitsStored - 1);
    data.SetInt(tag::PixelRepresentation, 0);
    if (pixels.size() % 2 != 0)
        pixels += '\0';
    data.Put(TElement::CreateFromData(
        tag::PixelData, std::move(pixels), layout.bitsAllocated <= 8 ? VR::OB : VR::OW));
    return image;
}

void SetSpacing(TDataset& image, QSizeF spacing)
{
    if (spacing.width() <= 0 || spacing.height() <= 0)
        return;
    image.SetString(tag::PixelSpacing, QStringLiteral("0\\0"));
    image.Find(tag::PixelSpacing)->SetFloatValue(spacing.height(), 0);
    image.Find(tag::PixelSpacing)->SetFloatValue(spacing.width(), 1);
}
