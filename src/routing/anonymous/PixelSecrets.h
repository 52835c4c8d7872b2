// What devices hide in the pixel data beside the picture.
#pragma once

#include "foundation/dicom/Dataset.h"

// Compressed frames may have room for more than the grey values, as lossless ones of whole words do. Whether
// they hide something there is only seen once they are decoded.
bool MayHideInCompression(const TDataset& data);

// The bits of a stored word in which drawings or texts lie, as the header names them.
std::uint32_t OverlayBits(const TDataset& data);

// Blanks the notes of cameras and programs within compressed frames (name, owner, time and place), what
// follows behind the picture, and the bits of uncompressed pixels and run lengths that belong to no grey
// value: older devices keep texts there. The picture stays as it is, also byte for byte in its length.
// Answers whether there was something. Raises EAbort for a compressed frame whose notes can't be told from
// its picture, and ENeverAnonymous for a video, which may have titles and sound.
bool RemovePixelSecrets(TDataset& data);
