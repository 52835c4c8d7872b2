/*
 * Draws a frame inside a rectangle in two passes: first the four sides are filled with one plain
 * colour, then, for dashed pens only, dashes are laid over that ground along the middle of each
 * side. A pen without a dash pattern is finished after the first pass.
 */
#include "viewer/grid/StyledFrame.h"

#include <QPainter>

namespace {

constexpr double kDash = 2;
constexpr double kDot = 0.5;
constexpr double kGap = 0.75;

// The lengths of dashes and gaps, in millimetres for the thinnest pens; empty for lines without dashes.
QList<qreal> PatternOf(Qt::PenStyle style)
{
    switch (style) {
    case Qt::DashLine:
        return {kDash, kGap};
    case Qt::DotLine:
        return {kDot, kGap};
    case Qt::DashDotLine:
        return {kDash, kGap, kDot, kGap};
    case Qt::DashDotDotLine:
        return {kDash, kGap, kDot, kGap, kDot, kGap};
    default:
        return {};
    }
}

}

void DrawStyledFrame(QPainter& painter, const QRect& rect, const QPen& pen, const QColor& gapColour)
{
    const int width = std::max(1, pen.width());
    QList<qreal> pattern = PatternOf(pen.style());
    const QColor ground = pattern.isEmpty() ? pen.color() : gapColour;
    const QRect inner = rect.adjusted(width, width, -width, -width);
    for (const QRect& side : QRegion(rect) - QRegion(inner))
        painter.fillRect(side, ground);
    // The ground already has the pen's own colour here, so the frame is complete.
    if (pattern.isEmpty())
        return;

    const double pixelsPerMillimetre = painter.device()->logicalDpiX() / 25.4;
    // Rounding to whole pixels comes before the division by the width. At 96 dpi with width 2, a
    // dash of 2 mm gives round(3.78 * 2 * 2) = 15 pixels, which is 7.5 pen widths.
    for (qreal& length : pattern) // a pen counts dashes in widths of its line
        length = std::round(pixelsPerMillimetre * length * (width / 2 + 1)) / width;
    QPen dashes(pen.color(), width, Qt::CustomDashLine, Qt::FlatCap);
    dashes.setDashPattern(pattern);
    painter.setPen(dashes);

    const QRectF middle = QRectF(rect).adjusted(width / 2.0, width / 2.0, -width / 2.0, -width / 2.0);
    // QRect::right() is the last column inside, so the line needs one more to reach the edge.
    painter.drawLine(QLineF(rect.left(), middle.top(), rect.right() + 1, middle.top()));
    painter.drawLine(QLineF(middle.right(), rect.top(), middle.right(), rect.bottom() + 1));
    painter.drawLine(QLineF(rect.right() + 1, middle.bottom(), rect.left(), middle.bottom()));
    painter.drawLine(QLineF(middle.left(), rect.bottom() + 1, middle.left(), rect.top()));
}
