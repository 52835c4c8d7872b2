// Entropy-coded JPEG data: bytes between markers, the bits in them, and the codes in the bits.
#pragma once

#include "data/codecs/jpeg/JpegMarkers.h"

#include <bit>
#include <cstring>
#include <memory>

// Takes bits from bytes, and zeros behind their end. kPadding bytes behind the end must be readable.
class BitReader
{
public:
    static constexpr std::size_t kPadding = 8;

    explicit BitReader(ByteSpan bytes)
        : m_bytes(bytes)
    {
    }

    // Makes at least 32 bits ready: enough for a code and the number behind it.
    void Refill()
    {
        if (m_count >= 32)
            return;
        std::uint64_t bytes = 0;
        if (m_position < m_bytes.size()) [[likely]]
            std::memcpy(&bytes, m_bytes.data() + m_position, sizeof bytes);
        if constexpr (std::endian::native == std::endian::little)
            bytes = __builtin_bswap64(bytes);
        m_window |= bytes >> m_count;
        m_position += (63 - m_count) >> 3;
        m_count |= 56;
    }
    // The next bits from the highest down.
    std::uint64_t Window() const { return m_window; }
    void Skip(int bits)
    {
        m_window <<= bits;
        m_count -= bits;
    }
    // More bits were taken than there are.
    bool IsOverrun() const { return m_position * 8 - m_count > m_bytes.size() * 8; }

private:
    ByteSpan m_bytes;
    std::size_t m_position = 0;
    std::uint64_t m_window = 0;
    int m_count = 0;
};

// A Huffman table made ready for decoding. Each code is followed by a number whose length in bits the code's
// symbol gives: the whole symbol for differences, its low half for coefficients.
class HuffmanDecoder
{
public:
    enum class Kind
    {
        Difference,
        Coefficient
    };

    HuffmanDecoder() = default;
    HuffmanDecoder(const HuffmanSpec& spec, Kind kind);

    bool IsEmpty() const { return m_short.empty(); }

    struct Result
    {
        int symbol;
        int value;
    };
    // At least 32 bits must be ready. Raises for bits that are no code.
    Result Read(BitReader& bits) const
    {
        const Entry* entry = &m_short[bits.Window() >> (64 - kShortBits)];
        if (entry->totalLength == 0) [[unlikely]]
            entry = &FindLong(bits.Window());
        const std::uint64_t number = bits.Window() << entry->codeLength;
        const int value =
            static_cast<int>(number >> 1 >> (63 - entry->numberLength)) + entry->offset[number >> 63];
        bits.Skip(entry->totalLength);
        return {entry->symbol, value};
    }

private:
    static constexpr int kShortBits = 10;

    struct Entry
    {
        std::uint8_t totalLength = 0; // of the code and the number behind it; 0: the code is a longer one
        std::uint8_t codeLength = 0;
        std::uint8_t numberLength = 0;
        std::uint8_t symbol = 0;
        std::int16_t
            offset[2]{}; // added to a number that begins with 0 or 1: the first kind stands for negative ones
    };
    static Entry MakeEntry(int codeLength, std::uint8_t symbol, Kind kind);
    const Entry& FindLong(std::uint64_t window) const;

    std::vector<Entry> m_short; // by the next kShortBits bits
    struct LongCode
    {
        std::uint32_t end; // above the 16 bits that begin with this code or a smaller one
        Entry entry;
    };
    std::vector<LongCode> m_long;
};

// The entropy-coded bytes behind a position of the stream, freed of what keeps them apart from markers.
class EntropyData
{
public:
    EntropyData(ByteSpan stream, std::size_t position);

    std::size_t StreamSize() const { return m_stream.size(); }

    // The reader of the bytes up to the next marker.
    BitReader Open();
    // Passes the restart marker with that number, raises when another one or none stands there.
    void PassRestart(int number);
    // The place of the marker that ends the bytes opened last.
    std::size_t Position() const { return m_position; }

private:
    ByteSpan m_stream;
    std::size_t m_position;
    std::unique_ptr<std::uint8_t[]> m_bytes;
};
