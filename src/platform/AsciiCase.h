// Case of ASCII letters only: "ß" and "ı" stay what they are, as stored names and passwords need it.
#pragma once

#include <QString>

#include <algorithm>

inline QChar AsciiUpper(QChar c)
{
    return c >= 'a' && c <= 'z' ? QChar(c.unicode() - ('a' - 'A')) : c;
}

inline QString AsciiUpper(QString text)
{
    std::ranges::transform(text, text.begin(), [](QChar c) { return AsciiUpper(c); });
    return text;
}

inline bool SameAsciiText(const QString& a, const QString& b)
{
    return std::ranges::equal(
        a, b, {}, [](QChar c) { return AsciiUpper(c); }, [](QChar c) { return AsciiUpper(c); });
}
