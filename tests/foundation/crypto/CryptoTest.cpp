/*
 * Holds TCrypto to fixed hexadecimal forms and sends strings, names, file names and streams
 * through it and back. The tests build their own ciphers from a key and share no state. Strings
 * are compared with stored bytes in both directions, names are checked for characters that a path
 * can't hold, and streams for the exact range of bytes that changes.
 */
#include "foundation/crypto/Crypto.h"
#include "platform/Exception.h"

#include <gtest/gtest.h>

#include <numeric>

// Secrets that were stored years ago: these forms must never change.
TEST(Crypto, ReadsStoredForms)
{
    struct Case
    {
        const char* key;
        const char* text;
        const char* stored;
    };
    const Case cases[] = {
        {"mail key", "secret word", "2fe97143560f310cdef32ed7f4a05fc1"},
        {"", "12345678", "da8f2603d71cbdb5"},
        {"mail key", "392", "fbffaaffbb4a6ef75d2f"},
        {"mail key", "", ""},
    };
    for (const auto& [key, text, stored] : cases) {
        const TCrypto cipher(key);
        EXPECT_EQ(cipher.EncryptString(text).toHex(), stored);
        EXPECT_EQ(cipher.DecryptString(QByteArray::fromHex(stored)), text);
    }
}

TEST(Crypto, NamesHoldNoSlashesAndFilesKeepTheirExtension)
{
    const TCrypto cipher("key");
    // Whether a slash or a null byte turns up depends on the text, so 500 different texts are
    // tried.
    for (int i = 0; i < 500; ++i) {
        const QByteArray text = QByteArray::number(i);
        const QByteArray name = cipher.EncryptName(text);
        EXPECT_FALSE(name.contains('/') || name.contains('\\') || name.contains('\0'));
        EXPECT_EQ(cipher.DecryptName(name), text);
    }
    const QString file = cipher.EncryptFileName(QStringLiteral("M\u00FCller.dcm"));
    EXPECT_TRUE(file.endsWith(".dcm"));
    EXPECT_EQ(cipher.DecryptFileName(file), QStringLiteral("M\u00FCller.dcm"));
    EXPECT_THROW(cipher.DecryptFileName("no digits.dcm"), EConvertError);
}

TEST(Crypto, StreamsChangeInWholeBlocks)
{
    const TCrypto cipher("key");
    std::vector<std::uint8_t> plain(100);
    std::iota(plain.begin(), plain.end(), 0);
    // Gives the first and the last index that differ from plain, or {size, 0} if none does.
    const auto changed = [&](const std::vector<std::uint8_t>& bytes) {
        std::pair<std::size_t, std::size_t> range{bytes.size(), 0};
        for (std::size_t i = 0; i < bytes.size(); ++i)
            if (bytes[i] != plain[i])
                range = {std::min(range.first, i), i};
        return range;
    };
    std::vector<std::uint8_t> bytes = plain;
    cipher.EncryptStream(std::span(bytes).first(20));
    // Blocks have eight bytes: 20 bytes hold two of them, so 0 to 15 change and the last four
    // stay.
    EXPECT_EQ(changed(bytes), std::pair(std::size_t(0), std::size_t(15)));
    cipher.DecryptStream(std::span(bytes).first(20));
    EXPECT_EQ(bytes, plain);
    cipher.EncryptBitmapStream(bytes);
    // The first 54 bytes stay plain. Of the 46 behind them 40 fill five blocks, so the change ends
    // at 93.
    EXPECT_EQ(changed(bytes), std::pair(std::size_t(54), std::size_t(93)));
    cipher.DecryptBitmapStream(bytes);
    EXPECT_EQ(bytes, plain);
}
