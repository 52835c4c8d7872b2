#pragma once

#include "acquisition/images/ScannedImage.h"

// Grey pictures of 4, 8 or 16 bits, with the spacing that the file tells.
ScannedImage ReadTiffScan(const QString& fileName);
