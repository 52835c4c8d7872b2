// Reads uncompressed TIFF pictures: grey with 4, 8 or 16 bits, and colour with 8.
#pragma once

#include "data/codecs/DecodedPicture.h"

struct TiffInfo
{
    PixelDescription layout; // of the pixels that the reader gives
    int photometric = 0;     // 0 white is zero, 1 black is zero, 2 RGB
    int bitsPerSample = 0;
    double xResolution = 0; // dots per inch; 0 when unknown
    double yResolution = 0;
};

struct TiffImage : TiffInfo
{
    PixelBlockPtr pixels;
};

// How many pages a file has, without the small copies that some programs add; 0 when it is no TIFF file.
int CountTiffPages(const QString& fileName);

// Only the first picture of a file counts. All three raise EAbort with what is wrong.
TiffInfo ReadTiffInfo(const QString& fileName);
TiffImage ReadTiffFile(const QString& fileName);
// The same for callers that can only use grey pictures.
TiffImage ReadTiffImage(const QString& fileName);
