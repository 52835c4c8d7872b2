// How images may be compressed when they are sent. Stations and jobs hold the place in this list.
#pragma once

#include "data/codecs/FrameCodec.h"

#include <array>

struct CompressionChoice
{
    const char* text;           // number of its text
    const char* transferSyntax; // none: as stored
    int quality = 100;          // of lossy ones
};

inline constexpr std::array<CompressionChoice, 7> kCompressionChoices = {{
    {"#14000", ""},
    {"#14001", syntax::JpegLosslessFirst},
    {"#14006", syntax::Jpeg2000Lossless},
    {"#14002", syntax::Jpeg2000, 95},
    {"#14003", syntax::Jpeg2000, 85},
    {"#14004", syntax::Jpeg2000, 70},
    {"#14005", syntax::Jpeg2000, 50},
}};

inline const CompressionChoice& CompressionOf(int index)
{
    return kCompressionChoices[std::clamp(index, 0, int(kCompressionChoices.size()) - 1)];
}
