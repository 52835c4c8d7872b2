#include "filters/measurements/Graphic.h"
#include "filters/measurements/GraphicGeometry.h"
#include "interfaces/TransformInfo.h"

namespace {

GraphicFigure DrawDistance(const GraphicContext& context, const Graphic& graphic)
{
    if (graphic.points.size() < 2)
        return {};
    const QPointF a = context.ToScreen(graphic.points[0]);
    const QPointF b = context.ToScreen(graphic.points[1]);
    const QString unit = context.pixelSize.isEmpty() ? QStringLiteral(" px") : QStringLiteral(" mm");
    return {.lines = {{a, b}},
        .text = MeasureText(context.Distance(graphic.points[0], graphic.points[1])) + unit,
        .anchor = (a + b) / 2};
}

// The first point is the vertex.
GraphicFigure DrawAngle(const GraphicContext& context, const Graphic& graphic)
{
    constexpr double kArcRadius = 50;
    if (graphic.points.size() < 2)
        return {};
    const QPointF vertex = context.ToScreen(graphic.points[0]);
    const QPointF a = context.ToScreen(graphic.points[1]);
    if (graphic.points.size() == 2)
        return {.lines = {{vertex, a}}};
    const QPointF b = context.ToScreen(graphic.points[2]);
    const double angle = OrientedAngle(vertex, a, b);
    return {.lines = {{a, vertex, b}, ArcLine(vertex, context.style.Length(kArcRadius), a, angle)},
        .text = MeasureText(angle) + QChar(0xB0),
        .anchor = vertex};
}

GraphicFigure DrawTextLabel(const GraphicContext&, const Graphic& graphic)
{
    return {.text = graphic.text};
}

constexpr GraphicKind kKinds[] = {
    {.className = "TKVUDistance",
        .points = 2,
        .draw = DrawDistance,
        .calibrates = true,
        .labelOffset = QPointF(55, 40)},
    {.className = "TKVUAngle", .points = 3, .draw = DrawAngle, .labelOffset = QPointF(-40, -5)},
    {.className = "TKVULabel", .points = 0, .draw = DrawTextLabel, .hasOwnText = true},
};

}

std::span<const GraphicKind> GraphicKinds()
{
    return kKinds;
}

const GraphicKind* FindGraphicKind(const QString& className)
{
    const auto found = std::ranges::find_if(
        kKinds, [&](const GraphicKind& kind) { return className == QLatin1String(kind.className); });
    return found == std::end(kKinds) ? nullptr : found;
}

QPointF GraphicContext::ToScreen(QPointF point) const
{
    return transform->ImageToScreen(point);
}

double GraphicContext::Distance(QPointF a, QPointF b) const
{
    const QSizeF pixel = pixelSize.isEmpty() ? QSizeF(1, 1) : pixelSize;
    return std::hypot((b.x() - a.x()) * pixel.width(), (b.y() - a.y()) * pixel.height());
}
