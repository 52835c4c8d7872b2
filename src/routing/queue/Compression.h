// How images may be compressed when they are sent.
#pragma once

#include "data/codecs/FrameCodec.h"
#include "foundation/texts/Texts.h"

#include <QStringList>

#include <array>

struct CompressionChoice
{
    int number; // in the rows of stations and jobs
    text::Number text;
    const char* transferSyntax; // empty when images go as they are stored
    int quality = 100;          // of a lossy compression
};

inline constexpr auto kCompressionChoices = std::to_array<CompressionChoice>({
    {0, text::NoCompression, ""},
    {1, text::JpegLossless, syntax::JpegLosslessFirst},
    {2, text::Jpeg2000Lossless, syntax::Jpeg2000Lossless},
    {3, text::Jpeg2000Best, syntax::Jpeg2000, 95},
    {4, text::Jpeg2000Good, syntax::Jpeg2000, 85},
    {5, text::Jpeg2000Medium, syntax::Jpeg2000, 70},
    {6, text::Jpeg2000Low, syntax::Jpeg2000, 50},
});
static_assert(
    [] {
        int next = 0;
        return std::ranges::all_of(
            kCompressionChoices, [&](const CompressionChoice& choice) { return choice.number == next++; });
    }(),
    "A new compression stands last and takes the next number, so that stations keep theirs.");
static_assert(kCompressionChoices.size() <= 8, "The rows of stations and jobs have three bits for it.");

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
