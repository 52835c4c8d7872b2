// The style of a font as one number: 1 bold, 2 italic, 4 underline, 8 strike-out.
#pragma once

#include <QFont>

inline int FontStyle(const QFont& font)
{
    return font.bold() | font.italic() << 1 | font.underline() << 2 | font.strikeOut() << 3;
}

inline void SetFontStyle(QFont& font, int style)
{
    font.setBold(style & 1);
    font.setItalic(style & 2);
    font.setUnderline(style & 4);
    font.setStrikeOut(style & 8);
}
