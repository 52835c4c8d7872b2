// How images may be compressed when they are sent. Stations and jobs hold the place in this list: a new row
// comes at its end.
#pragma once

#include "data/codecs/FrameCodec.h"
#include "foundation/texts/Texts.h"

#include <QStringList>

#include <array>

struct CompressionChoice
{
    text::Number text;
    const char* transferSyntax; // empty when images go as they are stored
    int quality = 100;          // of a lossy compression
};

inline constexpr auto kCompressionChoices = std::to_array<CompressionChoice>({
    {text::NoCompression, ""},
    {text::JpegLossless, syntax::JpegLosslessFirst},
    {text::Jpeg2000Lossless, syntax::Jpeg2000Lossless},
    {text::Jpeg2000Best, syntax::Jpeg2000, 95},
    {text::Jpeg2000Good, syntax::Jpeg2000, 85},
    {text::Jpeg2000Medium, syntax::Jpeg2000, 70},
    {text::Jpeg2000Low, syntax::Jpeg2000, 50},
});
static_assert(kCompressionChoices.size() <= 8); // the rows of stations and jobs have three bits for it

// What the user chooses from.
inline QStringList CompressionTexts()
{
    QStringList texts;
    for (const CompressionChoice& choice : kCompressionChoices)
        texts << Text(choice.text);
    return texts;
}

inline const CompressionChoice& CompressionOf(int index)
{
    return kCompressionChoices[std::clamp(index, 0, int(kCompressionChoices.size()) - 1)];
}
