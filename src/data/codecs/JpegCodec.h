// JPEG pictures, from streams in memory: baseline and extended (8 and 12 bits) and lossless (2 to 16 bits).
#pragma once

#include "data/codecs/DecodedPicture.h"

struct JpegHeader
{
    int width = 0;
    int height = 0;
    int precision = 0;
    int components = 0;
    bool lossless = false;
};

// The size of the picture that begins at the stream's position. Nothing for other streams, progressive JPEG
// among them.
std::optional<JpegHeader> ReadJPEGHeaderInfo(QIODevice& stream);
// Reads the header of a stream in memory. Raises ECodecError.
JpegHeader ReadJPEGHeaderInfo(ByteSpan stream);

// What the caller knows of the colours of a lossy stream.
enum class JpegColour
{
    Unknown, // YCbCr is turned into RGB; a stream without marks holds YCbCr, as most programs write it
    Rgb,     // YCbCr is turned into RGB; a stream without marks holds RGB
    AsStored // the samples stay, as the data set tells what they are
};

// Lossless streams always keep the samples they were given. Raises ECodecError for a damaged or cut-off
// stream.
DecodedPicture DecompressJPGImage(ByteSpan stream, JpegColour colour = JpegColour::Unknown);

// The pixels lie interleaved, as DecodedPicture tells; bitsStored is the precision: 8 or 12 bits for the
// lossy kind, 2 to 16 for the lossless one. Colour is stored as it is given, without a transform.
QByteArray CompressJPGLossy(ByteSpan pixels, const PixelDescription& layout, int quality);
// Each sample is told from its neighbours by one of the predictors 1 to 7.
QByteArray CompressJPGLossless(ByteSpan pixels, const PixelDescription& layout, int predictor);
