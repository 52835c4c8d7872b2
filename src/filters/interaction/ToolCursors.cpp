/*
 * Makes the tools' pointers, from Qt's own shapes or painted, and lends them to a viewport.
 * TCursorSaver keeps the former cursor at the first Show and gives it back at Restore.
 */
#include "filters/interaction/ToolCursors.h"

#include <QPainter>
#include <QPixmap>

namespace {

constexpr int kSize = 32;

// Draws in white on a dark shadow, to be seen on bones and on air.
template <class Draw> QCursor DrawCursor(QPoint hotSpot, Draw draw)
{
    QPixmap picture(kSize, kSize);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    // The shape is drawn twice: 5 wide in dark, then 2 wide in white on top, which leaves 1.5
    // pixels of shadow on either side.
    for (const auto& [colour, width] :
        {std::pair(QColor(0, 0, 0, 200), 5), std::pair(QColor(Qt::white), 2)}) {
        painter.setPen(QPen(colour, width, Qt::SolidLine, Qt::RoundCap));
        draw(painter);
    }
    painter.end();
    return QCursor(picture, hotSpot.x(), hotSpot.y());
}

void DrawMagnifyingGlass(QPainter& painter)
{
    painter.drawEllipse(QPoint(13, 13), 8, 8);
    painter.drawLine(19, 19, 27, 27);
    painter.drawLine(10, 13, 16, 13);
    painter.drawLine(13, 10, 13, 16);
}

// A half lit disc.
void DrawContrast(QPainter& painter)
{
    painter.drawEllipse(QPoint(16, 16), 10, 10);
    // The fill takes the colour of the current pass. It is removed again below, or the white pass
    // would start by filling the whole disc with the dark colour.
    painter.setBrush(painter.pen().color());
    // Qt counts in sixteenths of a degree, counterclockwise from three o'clock: from -90 over 180
    // degrees is the right half.
    painter.drawPie(QRect(6, 6, 20, 20), -90 * 16, 180 * 16);
    painter.setBrush(Qt::NoBrush);
}

// Three quarters of a circle with an arrow at its end.
void DrawTurn(QPainter& painter)
{
    // The arc touches (25, 16) at three o'clock, where the two strokes of the arrow meet.
    painter.drawArc(QRect(7, 7, 18, 18), 0, 270 * 16);
    painter.drawLine(25, 16, 21, 12);
    painter.drawLine(25, 16, 29, 12);
}

}

QCursor MakeToolCursor(ToolCursor cursor)
{
    switch (cursor) {
    case ToolCursor::GrabbedHand:
        return Qt::ClosedHandCursor;
    case ToolCursor::OpenHand:
        return Qt::OpenHandCursor;
    case ToolCursor::Zoom:
        return DrawCursor({13, 13}, DrawMagnifyingGlass);
    case ToolCursor::WindowLevel:
        return DrawCursor({16, 16}, DrawContrast);
    case ToolCursor::Turn:
        return DrawCursor({16, 16}, DrawTurn);
    }
    return {};
}

void TCursorSaver::Show(IViewPort& viewPort, const QCursor& cursor)
{
    // A second Show on the same viewport must not save again, or Restore would bring back a tool's
    // pointer.
    if (m_viewPort != &viewPort || !m_widget) {
        Restore();
        m_viewPort = &viewPort;
        m_widget = viewPort.GetWidget();
        m_saved = viewPort.GetCursor();
    }
    viewPort.SetCursor(cursor);
}

void TCursorSaver::Restore()
{
    // When the widget is gone, so may be the viewport; its pointer is then dropped without being
    // used.
    if (m_widget)
        m_viewPort->SetCursor(m_saved);
    m_widget = nullptr;
    m_viewPort = nullptr;
}
