// Frames that are compressed as run lengths.
#pragma once

#include "routing/anonymous/SpareBits.h"

#include <QByteArray>

bool IsRunLengths(QByteArrayView frame);

// Blanks what lies beside the runs and in the bits that belong to no value. The frame keeps its length.
// Raises EAbort when that can't be told from the picture.
QByteArray CleanRunLengths(const QByteArray& frame, PixelDescription layout, const SpecialWords& special);
