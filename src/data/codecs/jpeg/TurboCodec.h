// 8-bit JPEG with cosine transform, through the system's library.
#pragma once

#include "data/codecs/jpeg/JpegMarkers.h"

DecodedPicture DecodeEightBits(ByteSpan stream, bool isYcc);
QByteArray EncodeEightBits(ByteSpan pixels, const PixelDescription& layout, int quality);
