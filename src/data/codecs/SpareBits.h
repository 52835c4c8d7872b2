// The bits of stored words that belong to no value of the image: older devices keep texts there.
#pragma once

#include "interfaces/PixelDescription.h"
#include "platform/Exception.h"

#include <optional>
#include <span>

class TDataset;

// The words that stand for no pixel, as the header names them. They may exceed what an image can hold.
struct PaddingWords
{
    std::int64_t value = 0;
    std::int64_t limit = 0; // the other end of a range, else the same
};
PaddingWords ReadPaddingWords(const TDataset& header);

// What the spare bits were used for.
enum class SpareUse
{
    Nothing, // or words that stand for no pixel
    Letters,
    LongValues // they need more bits than their header tells
};

// It can't be told whether some words are letters.
class EUnclearWords : public EAbort
{
public:
    EUnclearWords()
        : EAbort(QStringLiteral("The image has values that its header doesn't allow."))
    {
    }
};

class SpareBits
{
public:
    // None when the values fill their words.
    static std::optional<SpareBits> Find(const PixelDescription& layout, const PaddingWords& padding);

    // Blanks letters there. Values that need more bits than their header tells stay: those of a lossy
    // compression, of a wrong header, or around a round picture. Raises EUnclearWords when these can't be
    // told from letters. The words, of 8, 16 or 32 bits, are all those of a frame or more.
    template <class Word> SpareUse Clean(std::span<Word> words) const;

    // Brings values that need more bits to the nearest end of their range. Answers how far one was outside.
    template <class Word> std::int64_t Limit(std::span<Word> words) const;

private:
    PixelDescription m_layout;
    PaddingWords m_padding;
};
