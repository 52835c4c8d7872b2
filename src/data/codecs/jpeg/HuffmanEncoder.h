// Writes JPEG streams: marker segments, Huffman codes made for the data, and bits.
#pragma once

#include "data/codecs/jpeg/JpegMarkers.h"

#include <QByteArray>

#include <bit>

// How often each symbol occurs.
using SymbolCounts = std::array<std::uint32_t, 256>;

// The shortest codes of at most 16 bits for symbols that occur so often. None has only 1 bits.
HuffmanSpec MakeHuffmanSpec(const SymbolCounts& counts);

// Bits needed for a number; its symbol, or the low half of it.
inline int NumberLength(int value)
{
    return std::bit_width(static_cast<unsigned>(value < 0 ? -value : value));
}

class JpegWriter
{
public:
    JpegWriter();

    void WriteSegment(std::uint8_t marker, ByteSpan payload);
    // The frame header, before it for colour the mark that there is no colour transform.
    void WriteFrame(std::uint8_t marker, const PixelDescription& layout);
    void WriteHuffmanTable(int classAndNumber, const HuffmanSpec& spec);
    // Begins a scan of all components, which use the first tables.
    void WriteScan(int components, int first, int last);

    // Makes room for so many codes with their numbers.
    void Reserve(std::size_t codes);
    // Writes up to 32 bits.
    void Put(std::uint32_t bits, int count)
    {
        m_window = m_window << count | bits;
        m_count += count;
        if (m_count >= 32)
            FlushWord();
    }

    // Ends the stream and gives it away.
    QByteArray Finish();

private:
    void Append(std::uint8_t byte) { m_bytes.append(static_cast<char>(byte)); }
    void FlushWord();

    QByteArray m_bytes; // has spare room behind m_size while bits are put
    qsizetype m_size = 0;
    std::uint64_t m_window = 0;
    int m_count = 0;
};

// A table made ready for writing.
class HuffmanEncoder
{
public:
    explicit HuffmanEncoder(const HuffmanSpec& spec);

    // The code of the symbol, then the lowest bits of the number.
    void Write(JpegWriter& writer, int symbol, int value, int numberLength) const
    {
        const Code code = m_codes[symbol];
        const std::uint32_t number =
            static_cast<std::uint32_t>(value - (value < 0)) & ((1u << numberLength) - 1);
        writer.Put(code.bits << numberLength | number, code.length + numberLength);
    }

private:
    struct Code
    {
        std::uint32_t bits = 0;
        int length = 0;
    };
    std::array<Code, 256> m_codes;
};
