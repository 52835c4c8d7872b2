/*
 * Turns a file of bare pixels into an image. As nothing in the file tells its size, the length is
 * the only evidence that the given columns and rows fit.
 */
#include "acquisition/images/RawScan.h"

#include <QFile>

ScannedImage ReadRawScan(const QString& fileName, const RawSize& size)
{
    constexpr qint64 kTrailer = 4; // some programs write a few bytes behind the pixels
    PixelDescription layout;
    layout.columns = size.columns;
    layout.rows = size.rows;
    layout.bitsAllocated = size.bitsAllocated;
    layout.bitsStored = size.bitsStored;
    const qint64 length = layout.FrameSize();

    QFile file(fileName);
    if (!file.open(QFile::ReadOnly))
        throw EAbort(file.errorString());
    // Comes before the division by the rows below. A guessed size allows just the four bytes of
    // the trailer.
    if (size.columns <= 0 || size.rows <= 0 || (size.isGuessed && file.size() > length + kTrailer))
        throw EAbort(QStringLiteral("Its size isn't known."));
    // A given size allows less than one row too much: with 1600000 bytes in 800 rows, 1601999 pass
    // and 1602000 don't.
    if (file.size() >= length + length / size.rows) // the size is that of another image
        throw EAbort(QStringLiteral("It holds more pixels than %1 x %2.").arg(size.columns).arg(size.rows));
    if (file.size() < length)
        throw EAbort(QStringLiteral("It holds fewer pixels than %1 x %2.").arg(size.columns).arg(size.rows));
    ScannedImage image = MakeScannedImage(layout, file.read(length));
    CheckPixels(image->Data());
    return image;
}
