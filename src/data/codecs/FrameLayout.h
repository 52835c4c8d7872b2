// Brings decoded pixels into the layout that a data set describes.
#pragma once

#include "data/codecs/DecodedPicture.h"

// Three planes become triples of samples, and back. Whole samples move, whatever their size.
PixelBlockPtr InterleavePlanes(const TPixelBlock& planes, int bytesPerSample);
PixelBlockPtr SeparatePlanes(const TPixelBlock& pixels, int bytesPerSample);

// The picture's pixels as the description wants them: sample size, range, sign and planes. Raises ECodecError
// when the picture is another one than described.
PixelBlockPtr FitPicture(DecodedPicture picture, const PixelDescription& expected);
