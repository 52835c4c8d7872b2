/*
 * Draws a tone curve and lets the user drag its pivots. ToScreen and ToCurve convert between the
 * unit square, in which curves are defined, and pixels. A press picks a pivot, moves shift it and
 * emit CurveChanged, and a release lets it go. SetCurve emits nothing and leaves the drag alone,
 * so a receiver may hand the curve straight back while the user is still dragging.
 */
#include "filters/curves/CurveBox.h"

#include <QMouseEvent>
#include <QPainter>

namespace {

constexpr int kMargin = 7;
constexpr int kReach = 7; // pixels within which a press takes a pivot
constexpr int kSegments = 128;

}

TCurveBox::TCurveBox(QWidget* parent)
    : QWidget(parent)
{
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void TCurveBox::SetCurve(const ToneCurve& curve, bool isFixed)
{
    m_curve = curve;
    m_isFixed = isFixed;
    update();
}

QPointF TCurveBox::ToScreen(QPointF point) const
{
    // Screen y grows downwards, so y is turned over: in a box of 300 by 300, (0, 0) lands on (7,
    // 293) and (1, 1) on (293, 7).
    return {(width() - 2 * kMargin) * point.x() + kMargin,
        height() - kMargin - (height() - 2 * kMargin) * point.y()};
}

QPointF TCurveBox::ToCurve(QPointF position) const
{
    return {std::clamp((position.x() - kMargin) / (width() - 2 * kMargin), 0.0, 1.0),
        std::clamp((height() - position.y() - kMargin) / (height() - 2 * kMargin), 0.0, 1.0)};
}

void TCurveBox::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillRect(rect(), palette().base());
    painter.setPen(QPen(palette().color(QPalette::Mid), 1, Qt::DashLine));
    painter.drawLine(ToScreen({0, 0}), ToScreen({1, 1}));

    QPolygonF controls;
    controls << ToScreen({0, 0});
    for (int i = 0; i < ToneCurve::kPivotCount; ++i)
        controls << ToScreen(m_curve.GetPivot(i));
    controls << ToScreen({1, 1});
    QPolygonF line;
    for (int i = 0; i <= kSegments; ++i)
        line << ToScreen(m_curve.At(double(i) / kSegments));

    if (!m_isFixed) {
        painter.setPen(palette().color(QPalette::PlaceholderText));
        painter.drawPolyline(controls);
    }
    painter.setPen(QPen(palette().color(QPalette::Text), 2));
    painter.drawPolyline(line);
    if (m_isFixed)
        return;
    painter.setPen(Qt::NoPen);
    painter.setBrush(palette().color(QPalette::Highlight).lighter(150));
    for (const QPointF& control : controls)
        painter.drawEllipse(control, 4, 4);
}

void TCurveBox::mousePressEvent(QMouseEvent* event)
{
    if (m_isFixed || event->button() != Qt::LeftButton)
        return;
    // There and back through the curve's range, so that a press in the margin counts as one on the
    // edge.
    const QPointF pressed = ToScreen(ToCurve(event->position()));
    for (int i = 0; i < ToneCurve::kPivotCount; ++i) {
        const QPointF distance = ToScreen(m_curve.GetPivot(i)) - pressed;
        // The search goes on after a hit: of pivots stacked in one place, the last is the one that
        // has room to the right.
        if (std::abs(distance.x()) <= kReach && std::abs(distance.y()) <= kReach)
            m_dragged = i; // of several in one place the last
    }
}

void TCurveBox::mouseMoveEvent(QMouseEvent* event)
{
    if (m_dragged < 0)
        return;
    const double least = m_dragged > 0 ? m_curve.GetPivot(m_dragged - 1).x() : 0;
    const double most = m_dragged + 1 < ToneCurve::kPivotCount ? m_curve.GetPivot(m_dragged + 1).x() : 1;
    const QPointF point = ToCurve(event->position());
    // Not std::clamp, which is undefined when its lower bound exceeds the upper: pivots read from
    // the settings may be out of order. Then the left neighbour's limit wins.
    const QPointF pivot(std::max(std::min(point.x(), most), least), point.y());
    if (pivot == m_curve.GetPivot(m_dragged))
        return;
    m_curve.SetPivot(m_dragged, pivot);
    update();
    Q_EMIT CurveChanged(m_curve);
}
