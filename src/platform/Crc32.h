// The checksum behind the lines of exported logs.
#pragma once

#include "platform/AnsiText.h"

#include <cstdint>

// CRC-32 as bzip2 uses it, most significant bit first, over the text's Windows-1252 bytes. 0 for an empty
// text.
inline std::uint32_t Crc32Text(const QString& text)
{
    std::uint32_t crc = 0xFFFFFFFF;
    for (const char byte : TextToAnsi(text)) {
        crc ^= static_cast<std::uint32_t>(static_cast<std::uint8_t>(byte)) << 24;
        for (int bit = 0; bit < 8; ++bit)
            crc = (crc << 1) ^ ((crc >> 31) != 0 ? 0x04C11DB7 : 0);
    }
    return ~crc;
}
