/*
 * Makes a scanned image from a TIFF file and turns its resolution into millimetres per pixel: 254
 * pixels per inch give 0.1 mm.
 */
#include "acquisition/images/TiffScan.h"

#include "data/codecs/TiffReader.h"
#include "foundation/frames/FrameHeader.h"

ScannedImage ReadTiffScan(const QString& fileName)
{
    constexpr double kMillimetresPerInch = 25.4;
    TiffImage tiff = ReadTiffImage(fileName);
    QByteArray pixels = ToByteArray(tiff.pixels->Bytes());
    tiff.pixels.reset();
    ScannedImage image = MakeScannedImage(tiff.layout, std::move(pixels));
    // Both must be above 0, as they are divisors; otherwise no spacing is described here.
    if (tiff.xResolution > 0 && tiff.yResolution > 0)
        DescribeSpacing(image->Data(),
            QSizeF(kMillimetresPerInch / tiff.xResolution, kMillimetresPerInch / tiff.yResolution));
    return image;
}
