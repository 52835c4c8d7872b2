// Windows of which there is only one, whatever window the user works in.
#pragma once

#include <QCoreApplication>
#include <QWidget>
#include <QWindow>

// Brings the window to the front and makes it one of the owner's, if there is an owner: behind that it would
// stay otherwise. What was typed into it stays, and so do the windows that it has opened.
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

// The same for a window without a parent, which keeps what the user has collected: it stays when its owner is
// closed, and goes with the program.
inline void ShowBefore(QWidget* owner, QWidget& window)
{
    window.setAttribute(Qt::WA_QuitOnClose, false);
    QObject::connect(
        qApp, &QCoreApplication::aboutToQuit, &window, &QObject::deleteLater, Qt::UniqueConnection);
    window.winId(); // makes the handle that is used below
    QWindow* before = owner ? owner->window()->windowHandle() : nullptr;
    if (window.windowHandle()->transientParent() != before) {
        window.hide(); // the window manager learns the parent when the window is shown
        window.windowHandle()->setTransientParent(before);
    }
    ShowFor(nullptr, window);
}
