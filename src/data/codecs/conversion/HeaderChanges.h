// What changes in the header of an image when its frames are written in another way.
#pragma once

#include "data/codecs/conversion/SampleRange.h"
#include "foundation/dicom/Dataset.h"
#include "interfaces/PixelDescription.h"

// Changes a value only if the header has it.
void SetWhenPresent(TDataset& header, DicomTag tag, std::int64_t value);

// The image becomes a new one that tells what happened to it.
void MarkAsLossy(TDataset& header, const QString& method);
// Tells how much smaller the frames of a lossy image became. The header keeps its length, so that it can be
// written again when the frames are there.
void SetCompressionRatio(TDataset& header, double ratio);

// Losses leave noise around the padding. It becomes padding too, up to half the way to the values of the
// image. Without any padding in the pixels the header says nothing of it, else some would become padding.
void SetPadding(TDataset& header, const PixelDescription& layout, const UsedValues& used);

// Keeps the meaning of stored values that are mapped to others. Raises EAbort when that can't be told.
void MapStoredValues(TDataset& header, const PixelDescription& layout, const SampleMapping& mapping);

// Icons may be compressed like the image itself. They become plain pixels, which every syntax allows.
void ExpandIcons(TDataset& dataset, const QString& transferSyntax);
