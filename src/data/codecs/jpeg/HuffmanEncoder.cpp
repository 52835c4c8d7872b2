/*
 * Makes Huffman tables from symbol counts and writes a JPEG stream with them. MakeHuffmanSpec
 * finds code lengths of at most 16 bits, and HuffmanEncoder derives the codes from the table
 * alone. JpegWriter appends whole segments first; WriteScan must be the last of them, since from
 * there on the coded bits go to m_size inside a buffer that Reserve enlarges ahead, until Finish
 * cuts it to size.
 */
#include "data/codecs/jpeg/HuffmanEncoder.h"

#include <algorithm>

namespace {

constexpr int kLongestCode = 16;

// Package-merge: in 16 rounds the cheapest symbols and pairs of the round before are put in order; a symbol's
// code is as long as the number of rounds in which it is part of the cheapest choice.
std::vector<int> FindCodeLengths(const std::vector<std::uint64_t>& ascending)
{
    struct Item
    {
        std::uint64_t weight;
        bool isPair;
    };
    std::array<std::vector<Item>, kLongestCode> rounds;
    std::vector<Item> pairs;
    for (std::vector<Item>& round : rounds) {
        for (const std::uint64_t weight : ascending)
            round.push_back({weight, false});
        // Symbols stand before pairs here, so the stable sort keeps them in front when weights are
        // equal.
        round.insert(round.end(), pairs.begin(), pairs.end());
        std::ranges::stable_sort(round, {}, &Item::weight);
        pairs.clear();
        for (std::size_t i = 0; i + 1 < round.size(); i += 2)
            pairs.push_back({round[i].weight + round[i + 1].weight, true});
    }

    std::vector<int> lengths(ascending.size());
    // Weights 0, 1, 1, 3 start with 6 choices: 4 symbols and 2 pairs in the last round, then 3 and
    // 1, then 2 and 0. This gives the lengths 3, 3, 2, 1. A lone entry starts with 0 choices and
    // gets length 0.
    std::size_t chosen = 2 * ascending.size() - 2;
    for (auto round = rounds.rbegin(); round != rounds.rend(); ++round) {
        const std::size_t pairsChosen = std::ranges::count(
            round->begin(), round->begin() + static_cast<std::ptrdiff_t>(chosen), true, &Item::isPair);
        for (std::size_t i = 0; i < chosen - pairsChosen; ++i)
            ++lengths[i];
        chosen = 2 * pairsChosen;
    }
    return lengths;
}

}

HuffmanSpec MakeHuffmanSpec(const SymbolCounts& counts)
{
    std::vector<int> symbols;
    for (int symbol = 0; symbol < 256; ++symbol)
        if (counts[symbol] > 0)
            symbols.push_back(symbol);
    std::ranges::stable_sort(symbols, {}, [&](int symbol) { return counts[symbol]; });

    // An entry that never occurs is added: it takes the code of only 1 bits, which the standard forbids.
    std::vector<std::uint64_t> weights{0};
    for (const int symbol : symbols)
        weights.push_back(counts[symbol]);
    const std::vector<int> lengths = FindCodeLengths(weights);

    HuffmanSpec spec;
    // lengths[i] belongs to symbols[i - 1], as the weights begin with the added entry. Being the
    // lightest, that entry has a code as long as the longest, and it is left out of the table.
    for (std::size_t i = symbols.size(); i > 0; --i) { // from the shortest code to the longest
        ++spec.counts[lengths[i] - 1];
        spec.symbols.push_back(static_cast<std::uint8_t>(symbols[i - 1]));
    }
    return spec;
}

JpegWriter::JpegWriter()
{
    Append(0xFF);
    Append(jpegmarker::SOI);
}

void JpegWriter::WriteSegment(std::uint8_t marker, ByteSpan payload)
{
    Append(0xFF);
    Append(marker);
    // The length counts its own two bytes but not the marker.
    Append(static_cast<std::uint8_t>((payload.size() + 2) >> 8));
    Append(static_cast<std::uint8_t>(payload.size() + 2));
    m_bytes.append(reinterpret_cast<const char*>(payload.data()), static_cast<qsizetype>(payload.size()));
}

void JpegWriter::WriteFrame(std::uint8_t marker, const PixelDescription& layout)
{
    // The last 0 of the Adobe segment says that the components weren't turned into YCbCr, so that
    // decoders don't convert them back.
    if (layout.samplesPerPixel == 3)
        WriteSegment(
            jpegmarker::APP14, std::array<std::uint8_t, 12>{'A', 'd', 'o', 'b', 'e', 0, 100, 0, 0, 0, 0, 0});

    const auto high = [](int value) { return static_cast<std::uint8_t>(value >> 8); };
    const auto low = [](int value) { return static_cast<std::uint8_t>(value); };
    std::vector<std::uint8_t> frame = {low(layout.bitsStored), high(layout.rows), low(layout.rows),
        high(layout.columns), low(layout.columns), low(layout.samplesPerPixel)};
    // 0x11 is a sampling factor of 1 in both directions, and the 0 behind it the number of the
    // quantization table.
    for (int i = 1; i <= layout.samplesPerPixel; ++i)
        frame.insert(frame.end(), {low(i), 0x11, 0});
    WriteSegment(marker, frame);
}

void JpegWriter::WriteHuffmanTable(int classAndNumber, const HuffmanSpec& spec)
{
    std::vector<std::uint8_t> table{static_cast<std::uint8_t>(classAndNumber)};
    table.insert(table.end(), spec.counts.begin(), spec.counts.end());
    table.insert(table.end(), spec.symbols.begin(), spec.symbols.end());
    WriteSegment(jpegmarker::DHT, table);
}

void JpegWriter::WriteScan(int components, int first, int last)
{
    std::vector<std::uint8_t> scan{static_cast<std::uint8_t>(components)};
    for (int i = 1; i <= components; ++i)
        scan.insert(scan.end(), {static_cast<std::uint8_t>(i), 0});
    scan.insert(scan.end(), {static_cast<std::uint8_t>(first), static_cast<std::uint8_t>(last), 0});
    WriteSegment(jpegmarker::SOS, scan);
    m_size = m_bytes.size();
}

// A code and its number take up to 32 bits: 4 bytes, or 8 with the zeros. The 2 added codes leave
// room for bits that still wait and for the last word, for which Finish reserves with 0.
void JpegWriter::Reserve(std::size_t codes)
{
    // There must be room for a zero behind each byte.
    const qsizetype needed = m_size + static_cast<qsizetype>(codes + 2) * 8;
    if (needed > m_bytes.size())
        m_bytes.resize(std::max(needed, m_bytes.size() + m_bytes.size() / 2));
}

void JpegWriter::FlushWord()
{
    m_count -= 32;
    const auto word = static_cast<std::uint32_t>(m_window >> m_count);
    char* target = m_bytes.data() + m_size;
    // A byte FF in word is 0 in its complement; subtracting 1 there sets the top bit, which word
    // has set too.
    if (((~word - 0x01010101u) & word & 0x80808080u) == 0) { // no byte is FF
        const std::uint32_t bigEndian =
            std::endian::native == std::endian::little ? __builtin_bswap32(word) : word;
        std::memcpy(target, &bigEndian, sizeof bigEndian);
        m_size += 4;
        return;
    }
    for (int shift = 24; shift >= 0; shift -= 8) {
        const auto byte = static_cast<std::uint8_t>(word >> shift);
        *target++ = static_cast<char>(byte);
        if (byte == 0xFF)
            *target++ = 0;
    }
    m_size = target - m_bytes.data();
}

QByteArray JpegWriter::Finish()
{
    Reserve(0);
    // The last byte is filled up with 1 bits; whole bytes that were only filled in go again.
    const int missing = 32 - m_count;
    // With 13 bits waiting, 19 ones complete the word: 3 fill up the second byte, and the other 16
    // make 2 spare bytes of FF.
    const qsizetype spare = missing / 8;
    if (m_count > 0) {
        Put(static_cast<std::uint32_t>((std::uint64_t{1} << missing) - 1), missing);
        for (qsizetype i = 0; i < spare; ++i)
            m_size -= 2; // FF and the zero behind it
    }
    m_bytes.truncate(m_size);
    Append(0xFF);
    Append(jpegmarker::EOI);
    return std::move(m_bytes);
}

HuffmanEncoder::HuffmanEncoder(const HuffmanSpec& spec)
{
    // Codes count up within a length and get a 0 appended for the next: lengths 2, 3, 3 give 00,
    // 010, 011.
    std::size_t index = 0;
    std::uint32_t code = 0;
    for (int length = 1; length <= kLongestCode; ++length, code <<= 1)
        for (int i = 0; i < spec.counts[length - 1]; ++i)
            m_codes[spec.symbols[index++]] = {code++, length};
}
