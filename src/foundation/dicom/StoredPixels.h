// How the pixel data of an image is stored, by its header.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "interfaces/PixelDescription.h"

struct StoredPixels
{
    PixelDescription layout;
    int frameCount = 1;
};

StoredPixels DescribePixels(const TDataset& header);

// The same of uncompressed pixels that take length bytes: some headers announce more than there is.
StoredPixels DescribePixels(const TDataset& header, std::int64_t length);
