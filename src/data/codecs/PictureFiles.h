// Picture files as the pixel data of DICOM objects.
#pragma once

#include "interfaces/PixelDescription.h"

#include <QByteArray>

struct PictureContent
{
    PixelDescription layout{};
    QByteArray pixels{}; // samples low byte first, or a compressed stream
    QString transferSyntax{};

    // These tell of pictures that have lost details.
    double lossyRatio = 0; // how much smaller they were made; 0 for exact ones
    const char* lossyMethod = "";
};

// All raise EAbort, with a text for the user, for files that are damaged, cut off or of another kind.
PictureContent ReadJpeg(const QString& fileName); // stays compressed
PictureContent ReadJpeg2000(const QString& fileName);
PictureContent ReadTiff(const QString& fileName);
PictureContent ReadBitmap(const QString& fileName);
