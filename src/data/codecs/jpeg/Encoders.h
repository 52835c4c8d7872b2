// Encoders for what the system's library can't write.
#pragma once

#include "data/codecs/jpeg/JpegMarkers.h"

QByteArray EncodeLossless(ByteSpan pixels, const PixelDescription& layout, int predictor);
// Extended sequential, 12 bits a sample.
QByteArray EncodeDct(ByteSpan pixels, const PixelDescription& layout, int quality);
