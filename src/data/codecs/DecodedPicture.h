// What every codec returns.
#pragma once

#include "interfaces/PixelDescription.h"
#include "platform/Exception.h"
#include "platform/PixelBlock.h"

// Samples lie interleaved, one byte each up to 8 bits, else two in host order.
struct DecodedPicture
{
    PixelDescription layout;
    PixelBlockPtr pixels;
};

// A stream that can't be decoded, or pixels that can't be encoded.
class ECodecError : public EAbort
{
    using EAbort::EAbort;
};

// The description of a picture that a codec has made: nothing but size, samples and depth is known.
PixelDescription DescribePicture(int columns, int rows, int samples, int precision);
