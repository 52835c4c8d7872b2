// Frames that are compressed as run lengths.
#pragma once

#include "interfaces/PixelDescription.h"

#include <QByteArray>

bool IsRunLengths(QByteArrayView frame);

// Blanks what lies beside the runs and in the bits that belong to no value. The frame keeps its length.
// Raises EAbort when that can't be told from the picture. Padding is the value that stands for no pixel.
QByteArray CleanRunLengths(const QByteArray& frame, PixelDescription layout, std::int64_t padding);
