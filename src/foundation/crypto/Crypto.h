// The cipher of the stored mail secret.
#pragma once

#include <QByteArray>
#include <QString>

#include <array>
#include <cstdint>
#include <span>

// Blowfish's rounds and tables with a key schedule of its own, each block of 8 bytes by itself. It guards
// little, but secrets that are stored must stay readable: use it for nothing new, and never log its keys or
// texts.
class TCrypto
{
public:
    // A key has up to 255 bytes; an empty one counts as zeros.
    explicit TCrypto(const QByteArray& key);
    ~TCrypto();
    TCrypto(const TCrypto&) = delete;
    TCrypto& operator=(const TCrypto&) = delete;

    // The bytes are changed in place. Those behind the last whole block stay as they are.
    void EncryptStream(std::span<std::uint8_t> bytes) const;
    void DecryptStream(std::span<std::uint8_t> bytes) const;
    // The same for a bitmap file, whose headers stay readable.
    void EncryptBitmapStream(std::span<std::uint8_t> file) const;
    void DecryptBitmapStream(std::span<std::uint8_t> file) const;

    // The result holds no zero byte. Zero bytes of the text are lost.
    QByteArray EncryptString(const QByteArray& text) const;
    QByteArray DecryptString(const QByteArray& cipher) const;
    // The result holds no slashes or backslashes either, so that it can be a name.
    QByteArray EncryptName(const QByteArray& text) const;
    QByteArray DecryptName(const QByteArray& cipher) const;

    // The encrypted name consists of hexadecimal digits and the former extension. Decrypting any other raises
    // EConvertError.
    QString EncryptFileName(const QString& name) const;
    QString DecryptFileName(const QString& name) const;

private:
    struct Block
    {
        std::uint32_t left = 0;
        std::uint32_t right = 0;
    };

    std::uint32_t Mix(std::uint32_t half) const;
    Block Encrypt(Block block) const;
    Block Decrypt(Block block) const;
    void ForBlocks(std::span<std::uint8_t> bytes, Block (TCrypto::*change)(Block) const) const;
    QByteArray EncryptBytes(QByteArray bytes) const;
    QByteArray DecryptBytes(QByteArray bytes) const;

    static constexpr std::size_t kSubkeys = 4 * 256; // where they begin, behind the four boxes
    std::array<std::uint32_t, kSubkeys + 18> m_table;
};
