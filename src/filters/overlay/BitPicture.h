// Pictures of one bit a pixel.
#pragma once

#include "interfaces/TransformInfo.h"

#include <QByteArray>
#include <QImage>

#include <cstdint>
#include <span>
#include <vector>

class BitPicture
{
public:
    using Word = std::uint64_t;

    explicit BitPicture(QSize size);
    // Takes bits that follow each other without gaps, the lowest of each byte first. What the bytes lack
    // stays empty.
    BitPicture(QSize size, QByteArrayView bytes, std::int64_t firstBit);

    QSize GetSize() const { return m_size; }
    std::span<const Word> GetRow(int row) const
    {
        return {m_words.data() + static_cast<std::size_t>(row) * m_wordsPerRow, m_wordsPerRow};
    }
    void Set(int column, int row)
    {
        m_words[static_cast<std::size_t>(row) * m_wordsPerRow + column / kWordBits] |= Word{1}
            << column % kWordBits;
    }

    // Makes all pixels of the screen white that show a set pixel. The picture's first pixel lies at that
    // place of the image. Where several meet on one pixel of the screen, one set is enough: thin lines don't
    // break up.
    void Draw(QImage& screen, const TTransformInfo& transform, QPoint place) const;

private:
    static constexpr int kWordBits = 64;

    QSize m_size;
    std::size_t m_wordsPerRow;
    std::vector<Word> m_words;
};
