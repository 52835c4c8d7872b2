// Picture files for other programs.
#pragma once

#include <QImage>

// Writes a JPEG, PNG, BMP or TIFF, as the extension says, and makes missing folders. Raises when that fails,
// and for another extension; a former file stays then.
void SavePicture(const QImage& picture, const QString& fileName);
// Writes a JPEG, whatever the file is called.
void SaveJpeg(const QImage& picture, const QString& fileName, int quality);
