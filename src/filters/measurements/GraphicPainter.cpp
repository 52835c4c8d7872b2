#include "filters/measurements/GraphicPainter.h"

#include "filters/measurements/GraphicGeometry.h"
#include "frame/config/viewer/MeasureobjectsConfig.h"
#include "interfaces/Geometry.h"

#include <QFontMetricsF>

namespace {

// Pixels of an ordinary screen
constexpr double kCross = 3;       // half of its length
constexpr double kHandle = 4;      // half of its side
constexpr double kNear = 8;        // from a line
constexpr double kLabelMargin = 3; // around the text
constexpr double kDash = 5;

// Lines of one pixel stay sharp.
QPointF PixelMiddle(QPointF point)
{
    return {std::floor(point.x()) + 0.5, std::floor(point.y()) + 0.5};
}

QSizeF LabelSize(const DrawingStyle& style, const QString& text)
{
    const QFontMetricsF metrics(GraphicFont(style));
    double width = 0;
    const QStringList lines = text.split(u'\n');
    for (const QString& line : lines)
        width = std::max(width, metrics.horizontalAdvance(line));
    const double margins = 2 * style.Length(kLabelMargin);
    return {std::ceil(width + margins), std::ceil(metrics.height() * lines.size() + margins)};
}

QPointF LabelPlace(const GraphicContext& context, const Graphic& graphic, const QPolygonF& points)
{
    if (graphic.label)
        return context.ToScreen(*graphic.label);
    const QPointF from = points.value(1, points.value(0));
    return from + graphic.kind->labelOffset.value_or(QPointF()) * context.style.GetScale();
}

// To the middle of the nearest side of the label.
QLineF ConnectorTo(const QRectF& label, QPointF anchor)
{
    if (label.contains(anchor))
        return {};
    const QPointF middle = label.center();
    QLineF shortest;
    for (const QPointF end : {QPointF(middle.x(), label.top()), QPointF(label.left(), middle.y()),
             QPointF(label.right(), middle.y()), QPointF(middle.x(), label.bottom())}) {
        const QLineF line(anchor, end);
        if (shortest.isNull() || line.length() < shortest.length())
            shortest = line;
    }
    return shortest;
}

// Everything is drawn twice: a broader black line below keeps the other one readable on white bone.
class StrokePainter
{
public:
    StrokePainter(QPainter& painter, const DrawingStyle& style, bool withEdge)
        : m_painter(painter)
        , m_style(style)
        , m_withEdge(withEdge)
    {
    }

    template <class Draw> void Stroke(const QColor& colour, double width, Draw draw, bool dashed = false)
    {
        for (const auto& [ink, broader] : {std::pair(QColor(Qt::black), 2), std::pair(colour, 0)}) {
            if (broader > 0 && !m_withEdge)
                continue;
            QPen pen = m_style.Pen(ink, width + broader);
            if (dashed) // counted in widths of the pen
                pen.setDashPattern(QList<qreal>(2, m_style.Length(kDash) / pen.widthF()));
            pen.setJoinStyle(Qt::MiterJoin);
            m_painter.setPen(pen);
            draw(m_painter);
        }
    }

private:
    QPainter& m_painter;
    const DrawingStyle& m_style;
    const bool m_withEdge;
};

void PaintLabel(
    QPainter& painter, const DrawingStyle& style, const GraphicLayout& layout, const QColor& colour)
{
    const double margin = style.Length(kLabelMargin);
    const QRectF room = layout.label.adjusted(margin, margin, -margin, -margin);
    const QStringList lines = layout.figure.text.split(u'\n');
    const double height = room.height() / static_cast<double>(lines.size());
    const Qt::Alignment side = lines.size() > 1 ? Qt::AlignLeft : Qt::AlignHCenter;
    QFont font = GraphicFont(style);
    if (!painter.testRenderHint(QPainter::Antialiasing))
        font.setStyleStrategy(QFont::NoAntialias);
    painter.setFont(font);
    for (qsizetype i = 0; i < lines.size(); ++i)
        style.DrawText(painter,
            {room.left(), room.top() + height * static_cast<double>(i), room.width(), height},
            side | Qt::AlignVCenter, lines[i], colour);
}

}

QFont GraphicFont(const DrawingStyle& style)
{
    constexpr double kPixelsPerPoint = 96.0 / 72;
    QFont font(MeasureobjectsConfig().FontName);
    font.setPixelSize(
        std::max(RoundHalfUp(style.Length(MeasureobjectsConfig().FontSize * kPixelsPerPoint)), 1));
    font.setBold(true);
    font.setStyleStrategy(QFont::NoSubpixelAntialias);
    return font;
}

GraphicLayout LayOut(const GraphicContext& context, const Graphic& graphic)
{
    GraphicLayout layout{.figure = graphic.kind->draw(context, graphic)};
    for (const QPointF point : graphic.points)
        layout.points << context.ToScreen(point);
    if (layout.figure.text.isEmpty())
        return layout;
    layout.label.setSize(LabelSize(context.style, layout.figure.text));
    layout.label.moveCenter(LabelPlace(context, graphic, layout.points));
    layout.label.moveTopLeft(PixelMiddle(layout.label.topLeft()));
    if (layout.figure.anchor)
        layout.connector = ConnectorTo(layout.label, *layout.figure.anchor);
    return layout;
}

void PaintGraphic(QPainter& painter, const GraphicContext& context, const Graphic& graphic, GraphicLook look)
{
    const GraphicLayout layout = LayOut(context, graphic);
    const DrawingStyle& style = context.style;
    const bool isMask = look == GraphicLook::Mask;
    const QColor colour = isMask ? QColor(Qt::white) : MeasureobjectsConfig().LinePenColor;
    const int width = MeasureobjectsConfig().LinePenWidth;
    StrokePainter strokes(painter, style, !isMask);

    painter.setRenderHint(QPainter::Antialiasing, !isMask);
    painter.setBrush(Qt::NoBrush);
    strokes.Stroke(colour, width, [&](QPainter& p) {
        for (QPolygonF line : layout.figure.lines) {
            std::ranges::transform(line, line.begin(), PixelMiddle);
            p.drawPolyline(line);
        }
    });
    if (!layout.connector.isNull())
        strokes.Stroke(
            colour, width, [&](QPainter& p) { p.drawLine(layout.connector); }, true);

    for (const QPointF point : layout.points) {
        const QPointF middle = PixelMiddle(point);
        const auto square = [&](double half) {
            const double side = std::round(style.Length(half));
            return QRectF(middle - QPointF(side, side), middle + QPointF(side, side));
        };
        if (look == GraphicLook::Selected)
            strokes.Stroke(colour, 1, [&](QPainter& p) { p.drawRect(square(kHandle)); });
        const QRectF cross = square(kCross);
        strokes.Stroke(Qt::white, 1, [&](QPainter& p) {
            p.drawLine(QPointF(cross.left(), middle.y()), QPointF(cross.right(), middle.y()));
            p.drawLine(QPointF(middle.x(), cross.top()), QPointF(middle.x(), cross.bottom()));
        });
    }
    if (layout.label.isNull())
        return;
    if (look == GraphicLook::Shown || look == GraphicLook::Selected)
        strokes.Stroke(colour, look == GraphicLook::Selected ? 2 * width : width,
            [&](QPainter& p) { p.drawRect(layout.label); });
    PaintLabel(painter, style, layout, isMask ? QColor(Qt::white) : MeasureobjectsConfig().FontColor);
}

std::optional<GraphicHit> HitTest(const GraphicContext& context, const Graphic& graphic, QPointF position)
{
    const GraphicLayout layout = LayOut(context, graphic);
    const double handle = context.style.Length(kHandle);
    for (int i = 0; i < layout.points.size(); ++i) {
        const QPointF away = position - layout.points[i];
        if (std::max(std::abs(away.x()), std::abs(away.y())) <= handle)
            return GraphicHit{GraphicHit::Point, i};
    }
    if (layout.label.contains(position))
        return GraphicHit{GraphicHit::Label};
    const double near = context.style.Length(kNear);
    if (std::ranges::any_of(layout.figure.lines,
            [&](const QPolygonF& line) { return DistanceToLine(position, line) <= near; }))
        return GraphicHit{GraphicHit::Lines};
    return {};
}
