#include "platform/AnsiText.h"

#include <QStringDecoder>

#include <algorithm>
#include <array>

namespace {

// The characters of bytes 0x80 to 0x9F; elsewhere byte and character are equal. The five bytes that the code
// page leaves free keep their own value.
constexpr std::array<char16_t, 32> kHighControls = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020,
    0x2021, 0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C,
    0x201D, 0x2022, 0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

// The byte of a character, or -1.
int ByteOf(char16_t character)
{
    if (character < 0x80 || (character >= 0xA0 && character <= 0xFF))
        return character;
    const auto found = std::ranges::find(kHighControls, character);
    return found == kHighControls.end() ? -1 : 0x80 + static_cast<int>(found - kHighControls.begin());
}

}

QString AnsiToText(QByteArrayView bytes)
{
    QString text = QString::fromLatin1(bytes);
    for (QChar& character : text)
        if (character >= QChar(0x80) && character < QChar(0xA0))
            character = QChar(kHighControls[character.unicode() - 0x80]);
    return text;
}

QByteArray TextToAnsi(QStringView text)
{
    QByteArray bytes;
    bytes.reserve(text.size());
    for (const QChar character : text) {
        if (character.isLowSurrogate())
            continue; // the first half of the character has given the "?"
        const int byte = ByteOf(character.unicode());
        bytes.append(byte < 0 ? '?' : static_cast<char>(byte));
    }
    return bytes;
}

bool FitsAnsi(QStringView text)
{
    return std::ranges::all_of(text, [](QChar character) { return ByteOf(character.unicode()) >= 0; });
}

QString DecodeText(const QByteArray& content)
{
    if (const auto encoding = QStringConverter::encodingForData(content))
        return QStringDecoder(*encoding).decode(content);
    return content.isValidUtf8() ? QString::fromUtf8(content) : AnsiToText(content);
}

QByteArray EncodeText(const QString& text)
{
    if (FitsAnsi(text))
        if (const QByteArray bytes = TextToAnsi(text); DecodeText(bytes) == text)
            return bytes;
    return "\xEF\xBB\xBF" + text.toUtf8();
}
