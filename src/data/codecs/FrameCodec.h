// The transfer syntaxes whose frames can be read and written.
#pragma once

#include "data/codecs/DecodedPicture.h"
#include "foundation/dicom/TransferSyntax.h"

namespace syntax {
inline constexpr char PrivateBzip[] = "1.3.6.1.4.1.77417.10008.1.2.4.1";
inline constexpr char JpegBaseline[] = "1.2.840.10008.1.2.4.50";
inline constexpr char JpegExtended[] = "1.2.840.10008.1.2.4.51";
inline constexpr char JpegLossless[] = "1.2.840.10008.1.2.4.57";
inline constexpr char JpegLosslessFirst[] = "1.2.840.10008.1.2.4.70"; // with predictor 1
inline constexpr char Jpeg2000Lossless[] = "1.2.840.10008.1.2.4.90";
inline constexpr char Jpeg2000[] = "1.2.840.10008.1.2.4.91";
}

enum class FrameCodec
{
    None, // samples as they are
    Bzip,
    Jpeg,
    Jpeg2000
};

// Nothing for a syntax that we don't know.
std::optional<FrameCodec> FindFrameCodec(const QString& transferSyntax);
// Whether one of the syntaxes that we know loses details.
bool IsLossySyntax(const QString& transferSyntax);

// The pixels of a frame, laid out as described. Raises ECodecError when they can't be.
//
// Lossy JPEG gives RGB, whatever kind of YBR the header names, with one exception: YBR_FULL stays what it is.
PixelBlockPtr DecodeFrame(
    FrameCodec codec, ByteSpan stream, const PixelDescription& expected, int threads = 1);
