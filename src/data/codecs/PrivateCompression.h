// The system's own lossless compression of frames: bzip2 behind a short head.
#pragma once

#include "data/codecs/DecodedPicture.h"

#include <stop_token>

// The fragment for a frame. words: the pixel data are 16-bit words (OW). Large ones take seconds: EAbort soon
// after the stop is requested.
QByteArray CompressBzipFrame(ByteSpan frame, bool words, const std::stop_token& stop = {});

// Whether a fragment begins with such a head.
bool IsBzipFrame(ByteSpan fragment);

// Expands the joined fragments of a frame; answers how many bytes came out. Raises ECodecError for damaged
// data and when more comes out than the target holds.
std::size_t ExpandBzipFrame(ByteSpan fragments, std::span<std::uint8_t> target);
