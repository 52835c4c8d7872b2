/*
 * Checks and builds the images that readers deliver. ReadImage runs the driver's reader and then
 * CheckPixels, so later steps can rely on the buffer's length. MakeScannedImage only builds the
 * object and doesn't compare the number of pixels with the layout.
 */
#include "acquisition/images/ScannedImage.h"

#include "acquisition/drivers/ScannerDriver.h"
#include "export/TurnImage.h"
#include "foundation/frames/FrameHeader.h"

void CheckPixels(TDataset& data)
{
    const qint64 rows = data.GetInt(tag::Rows);
    const qint64 columns = data.GetInt(tag::Columns);
    const qint64 allocated = data.GetInt(tag::BitsAllocated);
    const qint64 stored = data.GetInt(tag::BitsStored);
    constexpr int kLongestSide = 0xFFFF;
    // The limits also keep the product below within 64 bits; 65535 x 65535 pixels would be too
    // many for 32.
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
    // One byte of padding is allowed: 3 x 3 pixels of 8 bits keep 10 bytes, and whatever lies
    // behind is cut off.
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
    PixelDescription grey = layout;
    grey.samplesPerPixel = 1;
    // Only MONOCHROME1, where low values are bright, is taken over; anything else counts as
    // MONOCHROME2.
    if (grey.photometricInterpretation != QLatin1String("MONOCHROME1"))
        grey.photometricInterpretation = QStringLiteral("MONOCHROME2");
    DescribePixels(data, grey);
    // DICOM demands values of even length.
    if (pixels.size() % 2 != 0)
        pixels += '\0';
    data.Put(TElement::CreateFromData(
        tag::PixelData, std::move(pixels), layout.bitsAllocated <= 8 ? VR::OB : VR::OW));
    return image;
}
