// What changes in the header of an image when its frames are written in another way.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "interfaces/PixelDescription.h"

// Changes a value that is there.
void SetWhenPresent(TDataset& header, DicomTag tag, std::int64_t value);

// The image becomes a new one that tells what happened to it.
void MarkAsLossy(TDataset& header, int quality, const QString& method);

// Keeps the meaning of stored values when their range is mapped to the one that lossy JPEG holds. Raises
// EAbort when that can't be told.
void MapStoredValues(TDataset& header, const PixelDescription& layout, int targetBits);

// Icons may be compressed like the image itself. They become plain pixels, which every syntax allows.
void ExpandIcons(TDataset& dataset, const QString& transferSyntax);
