/*
 * Turns the points of enclosing graphics into outlines and texts. Outlines are made in screen
 * coordinates, while areas and pixel values are taken from the points on the image. For areas and
 * density circles an ImageRegion goes to SumValues, and RegionText writes the sums in units of the
 * modality. Finding circles read no pixels: their text comes from the details stored with the
 * graphic.
 */
#include "filters/measurements/RegionKinds.h"

#include "filters/FiltersTexts.h"
#include "filters/measurements/GraphicGeometry.h"
#include "filters/measurements/RegionValues.h"
#include "foundation/texts/Texts.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"

#include <numbers>

namespace {

const QString kUnknown = QStringLiteral("?");

using NumberText = QString (*)(double);

// What a region tells: its size in square millimetres, and its values in units of the modality.
QString RegionText(const GraphicContext& context, double area, const std::optional<ImageRegion>& region,
    NumberText writeNumber)
{
    // Without a region, an image or readable pixels there are no sums, and each value is written
    // as a question mark.
    const auto sums =
        region && context.image ? SumValues(*context.image, context.frame, *region) : std::nullopt;
    // A single pixel has no deviation, so values are told from two pixels on.
    const bool hasValues = sums && sums->count > 1;
    const Rescale rescale = hasValues ? context.image->GetFrameFacts(context.frame).rescale : Rescale();
    // The value comes as a function that is called only if there are values; otherwise the empty
    // sums would be read.
    const auto write = [&](const QString& name, auto value, NumberText number) {
        return name + u' ' + (hasValues ? number(value()) : kUnknown);
    };
    const auto extreme = [&](bool isHighest) { // a slope below 0 exchanges minimum and maximum
        // With a slope of -1 the highest value is asked for as true == false, which picks the
        // stored minimum.
        return rescale.ToUnits(isHighest == (rescale.slope > 0) ? sums->range.maximum : sums->range.minimum);
    };
    return QStringList{
        Text(text::AreaValue) + u' ' + (area > 0 ? writeNumber(area) : kUnknown) + context.AreaUnit(),
        write(
            Text(text::MeanValue), [&] { return rescale.ToUnits(sums->Mean()); }, writeNumber),
        write(
            QStringLiteral("MinValue:"), [&] { return extreme(false); }, ValueText),
        write(
            QStringLiteral("MaxValue:"), [&] { return extreme(true); }, ValueText),
        write(
            QStringLiteral("RMS:"), [&] { return sums->Deviation() * std::abs(rescale.slope); }, ValueText)}
        .join(u'\n');
}

struct Circle
{
    QPointF centre; // on the screen
    double radius;
};

// There is no circle while only its middle is placed.
std::optional<Circle> CircleOf(const GraphicContext& context, const Graphic& graphic)
{
    if (graphic.points.size() < 2)
        return {};
    const QPointF centre = context.ToScreen(graphic.points[0]);
    // The second point lies on the circle. The radius is a length on the screen, not in image
    // pixels or millimetres.
    return Circle{centre, QLineF(centre, context.ToScreen(graphic.points[1])).length()};
}

GraphicFigure DrawCircle(const Circle& circle)
{
    const QPointF reach(circle.radius, circle.radius);
    return {.lines = {CircleLine(circle.centre, circle.radius)},
        .anchor = circle.centre,
        .beside = QRectF(circle.centre - reach, circle.centre + reach)};
}

// What is round on the screen isn't on an image whose pixels aren't square.
ImageRegion RegionOf(const GraphicContext& context, const Graphic& graphic, const Circle& circle)
{
    // Mirroring or turning can make the parts negative, but radii need only their size. If an
    // image pixel covers 4 by 8 screen pixels, a radius of 40 becomes 10 by 5 image pixels.
    const QPointF reach = context.transform->ScreenToImageDirection({circle.radius, circle.radius});
    return EllipseRegion(graphic.points[0], {std::abs(reach.x()), std::abs(reach.y())});
}

// The text behind "key=" in the first detail that has this key, in capitals or not; empty if there
// is none. "Mass=Round" gives "Round" for "Mass".
QString DetailOf(const Graphic& graphic, const QString& key)
{
    for (const QString& detail : graphic.details)
        if (detail.startsWith(key + u'=', Qt::CaseInsensitive))
            return detail.mid(key.size() + 1);
    return {};
}

}

GraphicFigure DrawArea(const GraphicContext& context, const Graphic& graphic)
{
    QPolygonF outline = context.ToScreen(graphic.points);
    // While points are still being placed the outline stays open; afterwards the first point is
    // repeated to close it.
    if (!graphic.isBegun && outline.size() > 2)
        outline << outline.first();
    GraphicFigure figure{.lines = {outline}, .isWrong = CrossesItself(outline)};
    if (graphic.isBegun || outline.size() < 2)
        return figure;
    figure.anchor = outline.first();
    figure.beside = outline.boundingRect();
    figure.text = graphic.text;
    if (!context.isMeasured)
        return figure;
    const QPolygonF polygon(graphic.points.begin(), graphic.points.end());
    // An unknown pixel size makes the area 0, which RegionText writes as a question mark. The
    // pixel values are still told.
    const QSizeF pixel = context.pixelSize.isEmpty() ? QSizeF(0, 0) : context.pixelSize;
    const double area = PolygonArea(polygon) * pixel.width() * pixel.height();
    // An outline that crosses itself has no clear inside, so it gets neither an area nor a region.
    figure.text = figure.isWrong ? RegionText(context, 0, {}, MeasureText)
                                 : RegionText(context, area, PolygonRegion(polygon), MeasureText);
    return figure;
}

GraphicFigure DrawDensityCircle(const GraphicContext& context, const Graphic& graphic)
{
    const auto circle = CircleOf(context, graphic);
    if (!circle)
        return {};
    GraphicFigure figure = DrawCircle(*circle);
    figure.text = graphic.text;
    if (!context.isMeasured)
        return figure;
    // The area needs the radius as a real distance between the two points, not the one on the
    // screen. A radius of 5 mm gives 78.5 square millimetres.
    const double radius =
        context.pixelSize.isEmpty() ? 0 : context.Distance(graphic.points[0], graphic.points[1]);
    figure.text = RegionText(
        context, radius * radius * std::numbers::pi, RegionOf(context, graphic, *circle), FixedText);
    return figure;
}

GraphicFigure DrawFindingCircle(const GraphicContext& context, const Graphic& graphic)
{
    const auto circle = CircleOf(context, graphic);
    if (!circle)
        return {};
    GraphicFigure figure = DrawCircle(*circle);
    // No judgement is shown until the circle is finished, unlike the density circle, whose text
    // follows the mouse from the second point on.
    if (graphic.isBegun)
        return figure;
    QStringList lines;
    for (const auto& [text, key] :
        {std::pair(text::Mass, "Mass"), std::pair(text::Microcalcification, "Micro")})
        if (const QString type = DetailOf(graphic, QLatin1String(key)); type != QLatin1String("NONE"))
            lines << Text(text) + u' ' + type;
    lines << Text(text::Malignancy) + u' ' + DetailOf(graphic, QStringLiteral("Malignity"));
    figure.text = lines.join(u'\n');
    return figure;
}
