/*
 * Turns the points of a graphic into a figure in screen coordinates. Each function maps the points
 * first and gives back an empty figure when fewer than two come out, so a graphic just begun draws
 * nothing.
 */
#include "filters/measurements/LineKinds.h"

#include "filters/measurements/GraphicGeometry.h"

GraphicFigure DrawLine(const GraphicContext& context, const Graphic& graphic)
{
    constexpr double kRadius = 4; // pixels, whatever the scale of the picture
    const QPolygonF line = context.ToScreen(graphic.points);
    if (line.size() < 2)
        return {};
    const QPointF middle = (line[0] + line[1]) / 2;
    return {.lines = {line, CircleLine(middle, kRadius)}};
}

GraphicFigure DrawPolyline(const GraphicContext& context, const Graphic& graphic)
{
    const QPolygonF line = context.ToScreen(graphic.points);
    if (line.size() < 2)
        return {};
    double length = 0;
    // Summed over the points of the image, not those of the screen, so zooming leaves the length
    // as it is.
    for (std::size_t i = 1; i < graphic.points.size(); ++i)
        length += context.Distance(graphic.points[i - 1], graphic.points[i]);
    return {.lines = {line},
        .text = MeasureText(length) + context.LengthUnit(),
        .anchor = line.first(),
        .beside = line.boundingRect()};
}

GraphicFigure DrawArrow(const GraphicContext& context, const Graphic& graphic)
{
    constexpr double kHead = 18;
    const QPolygonF line = context.ToScreen(graphic.points);
    if (line.size() < 2)
        return {};
    GraphicFigure figure{.lines = {line}, .text = graphic.text, .anchor = line[1]};
    // Runs backwards, from the tip at line[1] to the tail. Below one pixel it has no usable
    // direction for a head.
    const QLineF shaft(line[1], line[0]);
    if (graphic.isBegun || shaft.length() < 1)
        return figure;
    const QPointF back = (shaft.unitVector().p2() - shaft.p1()) * context.style.Length(kHead);
    // Square to the shaft and a fifth as long: a head 20 long is 8 wide at its base.
    const QPointF aside = QPointF(back.y(), -back.x()) / 5;
    figure.filled = {{line[1], line[1] + back + aside, line[1] + back - aside}};
    return figure;
}
