// Windows of which there is only one, whatever window the user works in.
#pragma once

#include <QWidget>

// Brings it to the front, from now on as one of the owner's, if any: it would stay behind that otherwise.
// What was typed into it stays, and so do the windows that it has opened.
inline void ShowFor(QWidget* owner, QWidget& window)
{
    if (owner && window.parentWidget() != owner) {
        const QRect place = window.geometry();
        window.setParent(owner, window.windowFlags());
        window.setGeometry(place);
    }
    if (window.isMinimized())
        window.showNormal();
    window.show();
    window.raise();
    window.activateWindow();
}
