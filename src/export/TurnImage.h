// Turns and mirrors stored images.
#pragma once

#include "foundation/dicom/Dataset.h"
#include "interfaces/Geometry.h"

// Turns the pixels of an uncompressed grey image of 16 bits and one frame, and everything in its header that
// tells where something lies on them or where they lie in the patient.
void TurnImage(TDataset& image, Orientation orientation);
