// 8-bit JPEG with cosine transform, through the system's library.
#pragma once

#include "data/codecs/jpeg/JpegMarkers.h"

#include <QImageIOHandler>

DecodedPicture DecodeEightBits(ByteSpan stream, bool isYcc);
QByteArray EncodeEightBits(ByteSpan pixels, const PixelDescription& layout, int quality);

// The picture turned without a loss: its blocks change their places. Empty when the picture can't be turned
// like this: it ends within blocks that would come to its beginning.
QByteArray TurnEightBits(ByteSpan stream, QImageIOHandler::Transformations turn);
