// The checksum of exported logs and stored layouts.
#pragma once

#include "platform/AnsiText.h"

#include <cstdint>

// CRC-32 as bzip2 uses it, most significant bit first. 0 for no bytes.
inline std::uint32_t Crc32(QByteArrayView bytes)
{
    std::uint32_t crc = 0xFFFFFFFF;
    for (const char byte : bytes) {
        crc ^= static_cast<std::uint32_t>(static_cast<std::uint8_t>(byte)) << 24;
        for (int bit = 0; bit < 8; ++bit)
            crc = (crc << 1) ^ ((crc >> 31) != 0 ? 0x04C11DB7 : 0);
    }
    return ~crc;
}

// Over the text's Windows-1252 bytes.
inline std::uint32_t Crc32Text(const QString& text)
{
    return Crc32(TextToAnsi(text));
}
