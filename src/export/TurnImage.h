// Turns and mirrors stored images.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "interfaces/Geometry.h"

// How many bytes each pixel of an uncompressed image has.
int GetPixelSize(const TDataset& image);

// Turns the pixels of an uncompressed image of one frame, whose colours aren't stored in planes, and
// everything in its header that tells where something lies on them or where they lie in the patient.
void TurnImage(TDataset& image, Orientation orientation);
