/*
 * Encrypts and decrypts bytes, texts and file names with one table of boxes and subkeys that the
 * constructor derives from the key. Streams are changed in place, block by block, through
 * ForBlocks. Texts are padded with zeros, encrypted and then escaped; decryption takes these steps
 * back in reverse order. After construction the table is only read until the destructor clears it.
 */
#include "foundation/crypto/Crypto.h"

#include "foundation/crypto/PiTable.h"
#include "platform/AnsiText.h"
#include "platform/Exception.h"

#include <QFileInfo>
#include <QtEndian>

#include <utility>

namespace {

constexpr std::size_t kBlockSize = 8;
constexpr std::size_t kBitmapHeaders = 54;

// A byte that a stored text can't hold becomes 0xFF and a letter. 0xFF itself is replaced first, so that
// those of the other bytes stay.
struct Escape
{
    char byte;
    char letter;
};
constexpr Escape kTextEscapes[] = {{'\xFF', '\xAA'}, {'\0', '\xBB'}};
// Unescaped finds a byte by its letter, so the letters of a list must differ, and none may be a
// byte that a later entry replaces.
constexpr Escape kNameEscapes[] = {{'\xFF', '\xAA'}, {'\0', '\xBB'}, {'/', '\xBC'}, {'\\', '\xBD'}};

QByteArray Escaped(QByteArray bytes, std::span<const Escape> escapes)
{
    // FF 00 becomes FF AA 00 with the first entry and FF AA FF BB with the second.
    for (const Escape& escape : escapes)
        bytes.replace(QByteArray(1, escape.byte), QByteArray(1, '\xFF') + escape.letter);
    return bytes;
}

// Works in one pass, because undoing entry by entry would misread FF AA BB: it stands for FF BB,
// which the second entry would turn into a zero. An FF without a known letter behind it stays.
QByteArray Unescaped(const QByteArray& bytes, std::span<const Escape> escapes)
{
    QByteArray plain;
    for (qsizetype i = 0; i < bytes.size(); ++i) {
        const char next = i + 1 < bytes.size() ? bytes[i + 1] : '\0';
        const auto escape = std::ranges::find(escapes, next, &Escape::letter);
        const bool isEscaped = bytes[i] == '\xFF' && escape != escapes.end();
        plain.append(isEscaped ? escape->byte : bytes[i]);
        i += isEscaped;
    }
    return plain;
}

std::span<std::uint8_t> BytesOf(QByteArray& bytes)
{
    return {reinterpret_cast<std::uint8_t*>(bytes.data()), static_cast<std::size_t>(bytes.size())};
}

std::span<std::uint8_t> BitmapPixels(std::span<std::uint8_t> file)
{
    // Blocks are counted from the start of the file: of 70 bytes 64 count, which leaves 10 behind
    // the headers, and ForBlocks changes the first 8 of these. Both directions must use the same
    // span.
    const std::size_t wholeBlocks = file.size() - file.size() % kBlockSize;
    return wholeBlocks > kBitmapHeaders ? file.subspan(kBitmapHeaders, wholeBlocks - kBitmapHeaders)
                                        : std::span<std::uint8_t>();
}

}

TCrypto::TCrypto(const QByteArray& key)
{
    // The published order is subkeys first; here they stand behind the boxes.
    static const std::vector<std::uint32_t> initial = PiFraction(kSubkeys + 18);
    // The first 18 words of pi go to the subkeys, the other 1024 to the boxes.
    std::copy(initial.begin() + 18, initial.end(), m_table.begin());
    std::copy(initial.begin(), initial.begin() + 18, m_table.begin() + kSubkeys);

    const QByteArray bytes = key.isEmpty() ? QByteArray(1, '\0') : key.left(255);
    // The key is repeated over the 72 bytes of the subkeys, its first byte in the highest place: a
    // key of 3 bytes goes round 24 times.
    for (std::size_t i = 0; i < 18 * 4; ++i)
        m_table[kSubkeys + i / 4] ^= std::uint32_t(std::uint8_t(bytes[i % bytes.size()])) << (24 - i % 4 * 8);

    // The index moves by one word where the published schedule moves by two: each right half is overwritten
    // by the next left one, and the last of all lands in the first subkey.
    Block block;
    const auto fill = [&](std::size_t first, std::size_t count) {
        for (std::size_t i = first; i < first + count; ++i) {
            block = Encrypt(block);
            m_table[i] = block.left;
            m_table[i + 1] = block.right;
        }
    };
    // Encrypt reads the table while it is overwritten, and block carries on from one call to the
    // next, so the subkeys must come before the boxes. Nine steps replace subkeys 0 to 9; the
    // others keep pi mixed with the key.
    fill(kSubkeys, 9);
    fill(0, kSubkeys);
}

TCrypto::~TCrypto()
{
    // Through volatile, since the compiler could drop plain writes to an object whose life ends.
    for (volatile std::uint32_t& word : m_table)
        word = 0;
}

void TCrypto::EncryptStream(std::span<std::uint8_t> bytes) const
{
    ForBlocks(bytes, &TCrypto::Encrypt);
}

void TCrypto::DecryptStream(std::span<std::uint8_t> bytes) const
{
    ForBlocks(bytes, &TCrypto::Decrypt);
}

void TCrypto::EncryptBitmapStream(std::span<std::uint8_t> file) const
{
    EncryptStream(BitmapPixels(file));
}

void TCrypto::DecryptBitmapStream(std::span<std::uint8_t> file) const
{
    DecryptStream(BitmapPixels(file));
}

QByteArray TCrypto::EncryptString(const QByteArray& text) const
{
    return Escaped(EncryptBytes(text), kTextEscapes);
}

QByteArray TCrypto::DecryptString(const QByteArray& cipher) const
{
    return DecryptBytes(Unescaped(cipher, kTextEscapes));
}

QByteArray TCrypto::EncryptName(const QByteArray& text) const
{
    return Escaped(EncryptBytes(text), kNameEscapes);
}

QByteArray TCrypto::DecryptName(const QByteArray& cipher) const
{
    return DecryptBytes(Unescaped(cipher, kNameEscapes));
}

QString TCrypto::EncryptFileName(const QString& name) const
{
    // A name whose only point comes first has an empty stem and stays as it is.
    const qsizetype point = name.lastIndexOf(u'.');
    const QString stem = point < 0 ? name : name.first(point);
    return QString::fromLatin1(EncryptString(TextToAnsi(stem)).toHex()) + name.mid(stem.size());
}

QString TCrypto::DecryptFileName(const QString& name) const
{
    const qsizetype point = name.lastIndexOf(u'.');
    QString digits = point < 0 ? name : name.first(point);
    // Taken before the stem is cut to an even length, as its place follows from the full one.
    const QString extension = name.mid(digits.size());
    digits.truncate(digits.size() / 2 * 2);
    const QByteArray bytes = QByteArray::fromHex(digits.toLatin1());
    if (bytes.size() * 2 != digits.size())
        throw EConvertError(QStringLiteral("'%1' is not an encrypted file name.").arg(name));
    return AnsiToText(DecryptString(bytes)) + extension;
}

std::uint32_t TCrypto::Mix(std::uint32_t half) const
{
    return ((m_table[half >> 24] + m_table[256 + (half >> 16 & 255)]) ^ m_table[512 + (half >> 8 & 255)])
        + m_table[768 + (half & 255)];
}

TCrypto::Block TCrypto::Encrypt(Block block) const
{
    const std::uint32_t* subkeys = &m_table[kSubkeys];
    // Each round mixes one half into the other and can be undone with the same Mix, which is why
    // Decrypt only takes the subkeys in reverse order.
    for (int round = 0; round < 16; ++round) {
        block.left ^= subkeys[round];
        block.right ^= Mix(block.left);
        std::swap(block.left, block.right);
    }
    // Returned crosswise to take back the last swap.
    return {block.right ^ subkeys[17], block.left ^ subkeys[16]};
}

TCrypto::Block TCrypto::Decrypt(Block block) const
{
    const std::uint32_t* subkeys = &m_table[kSubkeys];
    for (int round = 17; round > 1; --round) {
        block.left ^= subkeys[round];
        block.right ^= Mix(block.left);
        std::swap(block.left, block.right);
    }
    return {block.right ^ subkeys[0], block.left ^ subkeys[1]};
}

void TCrypto::ForBlocks(std::span<std::uint8_t> bytes, Block (TCrypto::*change)(Block) const) const
{
    for (; bytes.size() >= kBlockSize; bytes = bytes.subspan(kBlockSize)) {
        const Block block = (this->*change)({qFromLittleEndian<std::uint32_t>(bytes.data()),
            qFromLittleEndian<std::uint32_t>(bytes.data() + 4)});
        qToLittleEndian(block.left, bytes.data());
        qToLittleEndian(block.right, bytes.data() + 4);
    }
}

QByteArray TCrypto::EncryptBytes(QByteArray bytes) const
{
    // 5 bytes get 3 zeros; the outer remainder keeps 8 bytes from getting 8 more.
    bytes.append((kBlockSize - bytes.size() % kBlockSize) % kBlockSize, '\0');
    EncryptStream(BytesOf(bytes));
    return bytes;
}

QByteArray TCrypto::DecryptBytes(QByteArray bytes) const
{
    DecryptStream(BytesOf(bytes));
    return bytes.replace('\0', QByteArray());
}
