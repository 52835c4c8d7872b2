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

TEST(AnsiText, TellsWhatItCantHold)
{
    EXPECT_TRUE(FitsAnsi(u"10 \u20AC"));
    EXPECT_FALSE(FitsAnsi(u"\u0416"));
    EXPECT_FALSE(FitsAnsi(u"\u0081\u0082")) << "U+0082 has no byte, U+0081 has";
    EXPECT_EQ(TextToAnsi(u"a\u0416\U0001F600b"), "a??b");
}
