/*
 * Draws a stack as a bar with ticks and lets the user choose a range on it by mouse or keys.
 * Places are fractions of the stack's length, and paintEvent() turns them into pixels while
 * PlaceAt() does the reverse. Both kinds of input go through MoveEnd(), which keeps the range in
 * order, repaints and emits Changed(); m_isUpperEnd remembers which end they move.
 */
#include "viewer/mpr/SliceScale.h"

#include <QKeyEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>

namespace {

constexpr double kMargin = 10; // for the handles at both ends
// The width of a handle's base and its height outside the bar. Half of it must fit into kMargin,
// or handles at the ends would be cut off.
constexpr double kHandle = 12;

}

TSliceScale::TSliceScale(const SliceStack& stack, QWidget* parent)
    : QWidget(parent)
{
    // Needs positions that begin at 0 and a last one above 0: 0, 5 and 20 mm become 0, 0.25 and 1.
    for (const StackSlice& slice : stack)
        m_places.push_back(slice.position / stack.back().position);
    setFocusPolicy(Qt::StrongFocus);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

QRectF TSliceScale::Scale() const
{
    return QRectF(rect()).adjusted(kMargin, kHandle, -kMargin, -kHandle);
}

double TSliceScale::PlaceAt(double x) const
{
    // A pointer dragged beyond the bar gives exactly 0 or 1, so the outermost slices are easy to
    // reach.
    return std::clamp((x - Scale().left()) / Scale().width(), 0.0, 1.0);
}

void TSliceScale::paintEvent(QPaintEvent*)
{
    const QRectF scale = Scale();
    const auto xOf = [&](double place) { return scale.left() + place * scale.width(); };
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillRect(scale.adjusted(-4, 0, 4, 0), palette().base());
    painter.fillRect(
        QRectF(xOf(m_from), scale.top(), xOf(m_to) - xOf(m_from), scale.height()), palette().highlight());

    // The ticks of a long stack run into each other: faint ones let the chosen part shine through.
    constexpr double kRoom = 4; // pixels for each tick
    // On a bar 540 pixels wide, 100 ticks are opaque, 300 get 0.45, and 1000 would get 0.135 but
    // stay at 0.3.
    const double opacity = std::clamp(scale.width() / (kRoom * std::ssize(m_places)), 0.3, 1.0);
    painter.setRenderHint(QPainter::Antialiasing, false);
    painter.setOpacity(opacity);
    int last = -1;
    for (const double place : m_places) {
        const int x = qRound(xOf(place));
        // Slices that fall on the same pixel are drawn once; repeated translucent lines would add
        // up to a darker one.
        if (x == std::exchange(last, x))
            continue;
        const bool isInside = place >= m_from && place <= m_to;
        painter.setPen(isInside ? palette().color(QPalette::HighlightedText)
                                : palette().color(QPalette::PlaceholderText));
        painter.drawLine(x, qRound(scale.top() + 14), x, qRound(scale.bottom() - 14));
    }
    painter.setOpacity(1);

    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    const auto drawHandle = [&](double place, double tip, double base, bool isMoving) {
        QPainterPath handle(QPointF(xOf(place), tip));
        handle.lineTo(xOf(place) - kHandle / 2, base);
        handle.lineTo(xOf(place) + kHandle / 2, base);
        const bool isActive = hasFocus() && isMoving;
        painter.fillPath(handle, isActive ? palette().highlightedText() : palette().windowText());
    };
    drawHandle(m_from, scale.top() + 2, scale.top() - kHandle, !m_isUpperEnd);
    drawHandle(m_to, scale.bottom() - 2, scale.bottom() + kHandle, m_isUpperEnd);
}

// A click moves the nearer end of the range to the pointer.
void TSliceScale::mousePressEvent(QMouseEvent* event)
{
    const double place = PlaceAt(event->position().x());
    const double toFrom = std::abs(place - m_from);
    const double toUpper = std::abs(place - m_to);
    // When both ends lie together their distances are equal, and the side of the click decides:
    // with both at 0.4, a click at 0.7 takes the upper end. Otherwise the range could not be
    // opened to the right.
    m_isUpperEnd = toFrom == toUpper ? place > m_to : toUpper < toFrom;
    MoveEnd(place);
}

void TSliceScale::mouseMoveEvent(QMouseEvent* event)
{
    // The end chosen at the press is kept for the whole drag, even when the other one comes
    // nearer.
    if (event->buttons().testFlag(Qt::LeftButton))
        MoveEnd(PlaceAt(event->position().x()));
}

// Left and right move an end of the range from slice to slice; up and down choose the end.
void TSliceScale::keyPressEvent(QKeyEvent* event)
{
    // Keeps a slice on which the end already stands, but for rounding, from being found as the
    // next one.
    constexpr double kSame = 1e-9;
    const double current = m_isUpperEnd ? m_to : m_from;
    switch (event->key()) {
    case Qt::Key_Up:
    case Qt::Key_Down:
        // Down takes the upper end of the range because its handle hangs below the bar. The range
        // stays the same, so Changed() isn't emitted.
        m_isUpperEnd = event->key() == Qt::Key_Down;
        return update();
    case Qt::Key_Right: {
        const auto next = std::ranges::find_if(m_places, [&](double p) { return p > current + kSame; });
        return MoveEnd(next == m_places.end() ? 1 : *next);
    }
    case Qt::Key_Left: {
        // Searched from the back to find the nearest slice below: with places 0, 0.25 and 1 and an
        // end at 0.6, left goes to 0.25.
        const auto next =
            std::find_if(m_places.rbegin(), m_places.rend(), [&](double p) { return p < current - kSame; });
        return MoveEnd(next == m_places.rend() ? 0 : *next);
    }
    default:
        QWidget::keyPressEvent(event);
    }
}

// An end that is moved past the other pushes it along.
void TSliceScale::MoveEnd(double place)
{
    // Keeps m_from <= m_to: with a range from 0.2 to 0.5, the upper end moved to 0.1 leaves both
    // at 0.1.
    if (m_isUpperEnd) {
        m_to = place;
        m_from = std::min(m_from, place);
    } else {
        m_from = place;
        m_to = std::max(m_to, place);
    }
    update();
    Q_EMIT Changed();
}
