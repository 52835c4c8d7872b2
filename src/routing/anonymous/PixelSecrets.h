// What devices hide in the pixel data beside the picture.
#pragma once

#include "foundation/dicom/Dataset.h"

// Blanks the notes of cameras and programs within compressed frames (name, owner, time and place), and the bits
// of uncompressed pixels that belong to no grey value: older devices keep texts there. The picture stays as it is,
// also byte for byte in its length. Raises EAbort for a compressed frame whose notes can't be told from its
// picture.
void RemovePixelSecrets(TDataset& data);
