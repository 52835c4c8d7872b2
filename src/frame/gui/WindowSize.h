// Windows that are as large as their texts ask for.
#pragma once

#include <QApplication>
#include <QScreen>
#include <QWidget>

// How large texts are on this screen, compared with those of 9 points at 96 dots an inch that windows are
// designed with.
inline double GetTextScale(const QWidget& widget)
{
    return QApplication::font().pointSizeF() / 9 * widget.logicalDpiX() / 96;
}

// Makes the window larger than designed where its texts are, but never larger than the screen.
inline void ResizeToTexts(QWidget& window, QSize designed)
{
    window.resize((designed * GetTextScale(window)).boundedTo(window.screen()->availableSize() * 0.95));
}
