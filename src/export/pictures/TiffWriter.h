#pragma once

#include <QImage>

class QIODevice;

// Writes an uncompressed TIFF in colour, which every program reads. Raises when the device takes no more.
void WriteTiff(const QImage& picture, QIODevice& device);
