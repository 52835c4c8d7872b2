/*
 * Prepares Huffman tables for quick lookup and entropy-coded bytes for the bit reader. Short codes
 * fill every place of a table that begins with them, longer ones go to a sorted list that FindLong
 * searches. In EntropyData, Open copies the bytes up to a marker without the zeros stuffed behind
 * FF, and PassRestart steps over a restart marker so that the next Open can go on behind it.
 */
#include "data/codecs/jpeg/HuffmanDecoder.h"

#include <algorithm>

HuffmanDecoder::HuffmanDecoder(const HuffmanSpec& spec, Kind kind)
    : m_short(std::size_t{1} << kShortBits)
{
    std::size_t index = 0;
    std::uint32_t begin = 0; // the code, followed by zeros up to 16 bits
    for (int length = 1; length <= 16; ++length) {
        for (int i = 0; i < spec.counts[length - 1]; ++i) {
            const Entry entry = MakeEntry(length, spec.symbols[index++], kind);
            // A first code of 2 bits ends at 0x4000 and so fills places 0 to 255 of the 1024.
            // Places left with a total length of 0 send Read to FindLong.
            const std::uint32_t end = begin + (0x10000u >> length);
            if (length <= kShortBits)
                std::fill(m_short.begin() + (begin >> (16 - kShortBits)),
                    m_short.begin() + (end >> (16 - kShortBits)), entry);
            else
                m_long.push_back({end, entry});
            begin = end;
        }
    }
}

HuffmanDecoder::Entry HuffmanDecoder::MakeEntry(int codeLength, std::uint8_t symbol, Kind kind)
{
    int numberLength = kind == Kind::Coefficient ? symbol & 15 : symbol;
    if (numberLength > 16)
        throw ECodecError(QStringLiteral("A Huffman table holds an impossible symbol."));

    Entry entry;
    entry.codeLength = static_cast<std::uint8_t>(codeLength);
    entry.symbol = symbol;
    if (numberLength == 16) { // no bits follow the code of the difference 32768
        numberLength = 0;
        // -32768 equals 32768 modulo 65536 and fits the 16-bit field.
        entry.offset[0] = entry.offset[1] = -0x8000;
    } else {
        // With 3 bits, 010 means 2 - 7 = -5, while 101 stays 5.
        entry.offset[0] = static_cast<std::int16_t>(1 - (1 << numberLength));
    }
    entry.numberLength = static_cast<std::uint8_t>(numberLength);
    entry.totalLength = static_cast<std::uint8_t>(codeLength + numberLength);
    return entry;
}

const HuffmanDecoder::Entry& HuffmanDecoder::FindLong(std::uint64_t window) const
{
    const auto code = static_cast<std::uint32_t>(window >> 48);
    // Codes were added in rising order, so the first end above the 16 bits belongs to the code
    // they begin with.
    const auto found = std::ranges::upper_bound(m_long, code, {}, &LongCode::end);
    if (found == m_long.end())
        throw ECodecError(QStringLiteral("The JPEG data holds an impossible code."));
    return found->entry;
}

EntropyData::EntropyData(ByteSpan stream, std::size_t position)
    : m_stream(stream)
    , m_position(position)
    , m_bytes(std::make_unique_for_overwrite<std::uint8_t[]>(stream.size() - position + BitReader::kPadding))
{
}

// Writes to the start of the one buffer each time, so a reader opened before loses its bytes.
BitReader EntropyData::Open()
{
    std::uint8_t* target = m_bytes.get();
    const std::uint8_t* const end = m_stream.data() + m_stream.size();
    const std::uint8_t* next = m_stream.data() + m_position;
    while (next < end) {
        const auto* mark = static_cast<const std::uint8_t*>(std::memchr(next, 0xFF, end - next));
        const std::uint8_t* const stop = mark ? mark : end;
        target = std::copy(next, stop, target);
        next = stop;
        if (!mark || mark + 1 == end || mark[1] != 0)
            break;
        *target++ = 0xFF;
        next += 2;
    }
    m_position = static_cast<std::size_t>(next - m_stream.data());
    std::fill_n(target, BitReader::kPadding, std::uint8_t{0});
    return BitReader({m_bytes.get(), target});
}

void EntropyData::PassRestart(int number)
{
    while (m_position + 1 < m_stream.size() && m_stream[m_position + 1] == 0xFF)
        ++m_position;
    // The markers count from 0 to 7 and start over: number 9 must be RST1.
    if (m_position + 1 >= m_stream.size() || m_stream[m_position + 1] != jpegmarker::RST0 + (number & 7))
        throw ECodecError(QStringLiteral("A restart marker is missing in the JPEG data."));
    m_position += 2;
}
