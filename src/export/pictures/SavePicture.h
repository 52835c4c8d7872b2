// Picture files for other programs.
#pragma once

#include <QImage>

// A JPEG, PNG, BMP or TIFF, as the extension says. Missing folders are made; what was there before stays when
// it can't be written. Raises then, and for another extension.
void SavePicture(const QImage& picture, const QString& fileName);
// A JPEG, whatever the file is called.
void SaveJpeg(const QImage& picture, const QString& fileName, int quality);
