/*
 * Turns a mail password into one line of text and back. For storing, the end text of the key is
 * appended, the whole is enciphered and the bytes are written as a uuencoded line. Reading takes
 * the same steps backwards and checks that the end text comes out again. Both directions read the
 * key from its file each time. A missing key is made for enciphering only: when reading, a new one
 * couldn't open what is already stored.
 */
#include "frame/config/exchange/MailSecret.h"

#include "foundation/crypto/Crypto.h"
#include "foundation/files/KeyFile.h"
#include "foundation/ini/Serializer.h"
#include "platform/AnsiText.h"
#include "platform/DataFolder.h"

#include <QFile>
#include <QRandomGenerator>

namespace {

constexpr char kBlank = ' ';
constexpr char kZero = '`'; // stands for a blank, which a line could lose
constexpr int kGroup = 3;   // bytes, as four characters
// The byte order mark of UTF-8. It marks passwords with characters that the ANSI code page lacks.
constexpr char kUtf8Mark[] = "\xEF\xBB\xBF";

struct MailKey
{
    QByteArray key;
    QByteArray end; // of every text before it is enciphered: another end means another key
};

QByteArray RandomText(int size)
{
    // Without I, O, l, 0 and 1, which are easily mistaken when somebody copies the key by hand.
    static constexpr char kLetters[] = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz23456789";
    QByteArray text;
    // The size of the array includes the zero at its end. Without the -1 that zero could get into
    // a key.
    while (text.size() < size)
        text += kLetters[QRandomGenerator::system()->bounded(int(sizeof kLetters) - 1)];
    return text;
}

void MakeMailKey(const QString& path)
{
    constexpr int kKeySize = 32;
    constexpr int kEndSize = 16;
    // The section and the names Key and Text have to match those that ReadKey() asks for.
    MakeKeyFile(path,
        "; The passwords in DCMMail.ini are enciphered with this. Other programs that read them "
        "need the same.\r\n[Mail]\r\nKey="
            + RandomText(kKeySize) + "\r\nText=" + RandomText(kEndSize) + "\r\n");
}

MailKey ReadKey()
{
    const QString path = DataPath(kMailKeyIni);
    if (!QFile::exists(path))
        throw Exception(QStringLiteral("There is no key for the passwords in DCMMail.ini."));
    TDataSerializer file(path, QStringLiteral("Mail"));
    const ReadPass pass(file.GetReader());
    const auto read = [&](const char* name) {
        const QByteArray value = TextToAnsi(file.GetReader().ReadString(QLatin1String(name), {}));
        // An empty value counts as damage. With an empty end text, the check in
        // DecryptMailPassword() would accept any key.
        if (value.isEmpty())
            throw Exception(QStringLiteral("The key file %1 is damaged.").arg(path));
        return value;
    };
    return {read("Key"), read("Text")};
}

}

QString EncryptMailPassword(const QString& plain)
{
    const QString path = DataPath(kMailKeyIni);
    if (!QFile::exists(path))
        MakeMailKey(path);
    const MailKey key = ReadKey();
    QByteArray text = (FitsAnsi(plain) ? TextToAnsi(plain) : kUtf8Mark + plain.toUtf8()) + key.end;
    const TCrypto cipher(key.key);
    QByteArray bytes = cipher.EncryptString(text);
    // Some lengths would be written as characters that end a line. Zero bytes at the end are lost again.
    while (std::uint8_t(bytes.size() + kBlank) < kBlank) {
        // Sizes from 224 to 255 give a first character below the blank: 234 + 32 = 266, of which a
        // byte keeps 10, a line feed. Eight bytes are added at a time until the size is out of
        // this range.
        text.append(8, '\0');
        bytes = cipher.EncryptString(text);
    }
    return UUEncode(bytes);
}

QString DecryptMailPassword(const QString& stored)
{
    const MailKey key = ReadKey();
    QByteArray text = TCrypto(key.key).DecryptString(UUDecode(stored));
    // Deciphering with a wrong key gives bytes, too, but not with this end. This comparison is
    // what tells the difference.
    if (!text.endsWith(key.end))
        throw Exception(QStringLiteral("It was enciphered with another key."));
    text.chop(key.end.size());
    // fromUtf8() drops the byte order mark itself, so it isn't cut off here.
    return text.startsWith(kUtf8Mark) ? QString::fromUtf8(text) : AnsiToText(text);
}

QString UUEncode(const QByteArray& bytes)
{
    if (bytes.isEmpty())
        return QString(QLatin1Char(kZero));
    // The three bytes of "Cat" give "#0V%T": "#" is the blank plus 3, then come the values 16, 54,
    // 5 and 52, each added to a blank.
    QByteArray line(1, char(kBlank + bytes.size()));
    for (qsizetype i = 0; i < bytes.size(); i += kGroup) {
        std::uint32_t group = 0;
        for (qsizetype j = i; j < i + kGroup; ++j)
            group = group << 8 | (j < bytes.size() ? std::uint8_t(bytes[j]) : 0);
        for (int shift = 18; shift >= 0; shift -= 6) {
            const int value = group >> shift & 63;
            line += value == 0 ? kZero : char(kBlank + value);
        }
    }
    return AnsiToText(line);
}

// The first character only tells the length up to multiples of 256.
QByteArray UUDecode(const QString& line)
{
    const QByteArray text = TextToAnsi(line);
    if (text == QByteArray(1, kZero))
        return {};
    // Four characters hold three bytes. One byte is written as five characters in all: count is 3,
    // the first character says 1, and the filler is 2.
    const qsizetype count = (text.size() - 1) / 4 * kGroup;
    // The cast takes off multiples of 256: for 258 bytes the first character says 2, and 258 - 2 =
    // 256 becomes a filler of 0.
    const int filler = std::uint8_t(count - (text.isEmpty() ? 0 : std::uint8_t(text[0]) - kBlank));
    const bool isValid = text.size() % 4 == 1 && count > 0 && filler < kGroup
        && std::all_of(text.begin() + 1, text.end(), [](char c) { return c > kBlank && c <= kZero; });
    if (!isValid)
        throw Exception(QStringLiteral("UUDecode: Incorrect string format"));
    QByteArray bytes;
    for (qsizetype i = 1; i < text.size(); i += 4) {
        std::uint32_t group = 0;
        for (qsizetype j = i; j < i + 4; ++j)
            group = group << 6 | (text[j] == kZero ? 0 : std::uint32_t(text[j] - kBlank));
        for (int shift = 16; shift >= 0; shift -= 8)
            bytes += char(group >> shift);
    }
    bytes.chop(filler);
    return bytes;
}
