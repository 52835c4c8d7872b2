/*
 * Checks the text conversions for Windows-1252, from single bytes to whole files whose encoding
 * has to be found out, and what becomes of characters that have no byte there.
 */
#include "platform/AnsiText.h"

#include <gtest/gtest.h>

TEST(AnsiText, KeepsEveryByte)
{
    QByteArray all;
    for (int byte = 0; byte < 256; ++byte)
        all.append(static_cast<char>(byte));
    EXPECT_EQ(TextToAnsi(AnsiToText(all)), all);
    EXPECT_EQ(AnsiToText("\x80 M\xFCller \x96"), QStringLiteral("\u20AC M\u00FCller \u2013"));
}

TEST(AnsiText, FilesAreReadHoweverAnEditorStoredThem)
{
    const QString text = QStringLiteral("R\u00F6ntgen");
    const QByteArray mark = "\xEF\xBB\xBF";
    // The mark FF FE and seven letters of two bytes each, low byte first.
    const QByteArray utf16("\xFF\xFER\0\xF6\0n\0t\0g\0e\0n\0", 16);
    for (const QByteArray& content : {QByteArray("R\xF6ntgen"), text.toUtf8(), mark + text.toUtf8(), utf16})
        EXPECT_EQ(DecodeText(content), text) << content.toStdString();

    EXPECT_EQ(EncodeText(text), "R\xF6ntgen") << "older programs share the files";
    // The first word has letters without a byte. The second would fit, but its bytes C3 B6 would
    // be read back as the UTF-8 form of one other letter, so it needs the mark too.
    for (const QString& other : {QStringLiteral("\u0141\u00F3d\u017A"), QStringLiteral("\u00C3\u00B6")}) {
        EXPECT_TRUE(EncodeText(other).startsWith(mark)) << other.toStdString();
        EXPECT_EQ(DecodeText(EncodeText(other)), other);
    }
}

TEST(AnsiText, TellsWhatItCantHold)
{
    EXPECT_TRUE(FitsAnsi(u"10 \u20AC"));
    EXPECT_FALSE(FitsAnsi(u"\u0416"));
    EXPECT_FALSE(FitsAnsi(u"\u0081\u0082")) << "U+0082 has no byte, U+0081 has";
    // The last character takes two UTF-16 units but gives one question mark.
    EXPECT_EQ(TextToAnsi(u"a\u0416\U0001F600b"), "a??b");
}
