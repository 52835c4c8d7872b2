#pragma once

#include "acquisition/images/ScannedImage.h"

struct RawSize
{
    int columns = 0;
    int rows = 0;
    int bitsAllocated = 16;
    int bitsStored = 16;
    bool isGuessed = false; // nobody has told columns and rows: the file must be just as long
};

// Plain pixels without a header. Raises EAbort when they are fewer than the size asks for, or more by whole
// rows.
ScannedImage ReadRawScan(const QString& fileName, const RawSize& size);
