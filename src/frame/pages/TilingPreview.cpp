/*
 * Draws a protocol's grid of series areas, with the image tiles of each area inside it, and turns
 * clicks and arrow keys into a chosen area. Choosing only emits AreaChosen: the highlighted area
 * changes when SetProtocol is called with the new number. Painting and hit testing both take their
 * rectangles from RectOf, so a click lands in the area that is drawn there.
 */
#include "frame/pages/TilingPreview.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>

namespace {

// One of the equal parts of a rectangle.
QRect CellOf(const QRect& whole, int columns, int rows, int place)
{
    const int column = place % columns;
    const int row = place / columns;
    // Each edge is computed from the whole width, so rounding never adds up and neighbours share
    // an edge. With a width of 100 and 3 columns the cells start at 0, 33 and 66 and are 33, 33
    // and 34 wide.
    const int left = whole.width() * column / columns;
    const int top = whole.height() * row / rows;
    return {whole.left() + left, whole.top() + top, whole.width() * (column + 1) / columns - left,
        whole.height() * (row + 1) / rows - top};
}

}

TTilingPreview::TTilingPreview(QWidget* parent)
    : QWidget(parent)
{
    setFocusPolicy(Qt::StrongFocus);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

QSize TTilingPreview::sizeHint() const
{
    const int letter = fontMetrics().averageCharWidth();
    return {letter * 50, letter * 34};
}

void TTilingPreview::SetProtocol(const std::optional<THPProtocol>& protocol, int area)
{
    m_protocol = protocol;
    m_area = area;
    update();
}

QRect TTilingPreview::RectOf(int area) const
{
    // Needs a protocol. The callers loop up to GetCount(), which is 0 without one, so they never
    // get here then.
    return CellOf(rect(), m_protocol->seriesAreaColumns, m_protocol->seriesAreaRows, area);
}

void TTilingPreview::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.fillRect(rect(), palette().color(QPalette::Mid));
    for (int area = 0; area < GetCount(); ++area) {
        const QRect frame = RectOf(area).adjusted(2, 2, -2, -2);
        const bool isChosen = area == m_area;
        painter.fillRect(frame, palette().color(isChosen ? QPalette::Highlight : QPalette::Dark));
        const THPProtocol::Grid own =
            area < std::ssize(m_protocol->areas) ? m_protocol->areas[area] : THPProtocol::Grid();
        // An area without a grid of its own, or beyond the end of the list, has the protocol's
        // common image grid.
        const int columns = own.columns > 0 ? own.columns : m_protocol->imageColumns;
        const int rows = own.rows > 0 ? own.rows : m_protocol->imageRows;
        for (int tile = 0; tile < columns * rows; ++tile)
            painter.fillRect(CellOf(frame.adjusted(1, 1, -1, -1), columns, rows, tile).adjusted(1, 1, -1, -1),
                palette().color(QPalette::Base));
    }
    if (hasFocus()) {
        painter.setPen(palette().color(QPalette::Highlight));
        painter.drawRect(rect().adjusted(0, 0, -1, -1));
    }
}

void TTilingPreview::mousePressEvent(QMouseEvent* event)
{
    for (int area = 0; area < GetCount(); ++area)
        if (RectOf(area).contains(event->position().toPoint()))
            return Q_EMIT AreaChosen(area);
}

void TTilingPreview::keyPressEvent(QKeyEvent* event)
{
    const int columns = m_protocol ? m_protocol->seriesAreaColumns : 0;
    const std::pair<int, int> steps[] = {
        {Qt::Key_Left, -1}, {Qt::Key_Right, 1}, {Qt::Key_Up, -columns}, {Qt::Key_Down, columns}};
    for (const auto& [key, step] : steps)
        if (event->key() == key) {
            // Steps run through the areas row by row: in a grid of 3 columns, Right on area 2 goes
            // to area 3, the start of the next row. Steps outside the grid do nothing.
            if (m_area + step >= 0 && m_area + step < GetCount())
                Q_EMIT AreaChosen(m_area + step);
            return;
        }
    QWidget::keyPressEvent(event);
}
