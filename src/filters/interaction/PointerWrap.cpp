/*
 * Moves the pointer to the opposite side of the monitor when it comes near an edge, and returns
 * the shift so that DragTool can take it out of its distance.
 */
#include "filters/interaction/PointerWrap.h"

#include <QGuiApplication>
#include <QScreen>
#include <QWidget>

PointerWrap::PointerWrap(IViewPort& viewPort, QPoint pressed)
{
    const QPoint onScreen = viewPort.GetWidget()->mapToGlobal(pressed);
    const QScreen* screen = QGuiApplication::screenAt(onScreen);
    if (!screen)
        screen = viewPort.GetWidget()->screen();
    m_monitor = screen->geometry();
}

QPoint PointerWrap::Move(IViewPort& viewPort, QPoint position) const
{
    constexpr int kMargin = 5;
    if (m_monitor.isEmpty())
        return {};
    const QPoint from = viewPort.GetWidget()->mapToGlobal(position);
    // On a monitor from x 0 to 1919 the inner part goes from 5 to 1914. A pointer at 1916 is put
    // to 5 and the shift is -1911. As 5 is still inside, it doesn't jump straight back.
    const QRect inner = m_monitor.adjusted(kMargin, kMargin, -kMargin, -kMargin);
    QPoint to = from;
    if (from.x() < inner.left())
        to.setX(inner.right());
    else if (from.x() > inner.right())
        to.setX(inner.left());
    else if (from.y() < inner.top())
        to.setY(inner.bottom());
    else if (from.y() > inner.bottom())
        to.setY(inner.top());
    if (to == from)
        return {};
    QCursor::setPos(to);
    return QCursor::pos() == to ? to - from : QPoint(); // some desktops don't let programs move the pointer
}
