#include "filters/measurements/AngleKinds.h"

#include "filters/measurements/GraphicGeometry.h"

namespace {

QString AngleText(std::optional<double> angle)
{
    return angle ? MeasureText(*angle) + QChar(0xB0) : QStringLiteral("???");
}

double SmallAngle(QPointF vertex, QPointF a, QPointF b)
{
    // OrientedAngle goes all the way round, so 300 becomes 60; the result is at most 180.
    const double angle = OrientedAngle(vertex, a, b);
    return std::min(angle, 360 - angle);
}

// An arc within the smaller angle between the two directions. Its radius is no longer than they are.
QPolygonF SmallArc(QPointF vertex, QPointF a, QPointF b, double largestRadius)
{
    const double radius = std::min({QLineF(vertex, a).length(), QLineF(vertex, b).length(), largestRadius});
    // The arc may start at either side: if it is 300 from a to b, it starts at b and covers the
    // remaining 60.
    const double angle = OrientedAngle(vertex, a, b);
    return angle > 180 ? ArcLine(vertex, radius, b, 360 - angle) : ArcLine(vertex, radius, a, angle);
}

// Nothing for parallel lines.
std::optional<double> AngleBetween(const QLineF& first, const QLineF& second)
{
    const auto crossing = CrossLines(first, second);
    if (!crossing)
        return {};
    const auto isOn = [](double part) { return part >= 0 && part <= 1; };
    // When the crossing lies on at least one of the lines, the sharp angle counts: directions 120
    // apart give 60. Otherwise the ends farther from the crossing are taken, and the angle may
    // exceed 90: lines from (1, 0) to (2, 0) and from (-1, 1) to (-2, 2) meet at (0, 0) and give
    // 135.
    if (isOn(crossing->onFirst) || isOn(crossing->onSecond)) {
        const double angle = SmallAngle({}, first.p2() - first.p1(), second.p2() - second.p1());
        return std::min(angle, 180 - angle);
    }
    // The angle is seen from where the lines would meet.
    return SmallAngle(crossing->point, crossing->onFirst > 1 ? first.p1() : first.p2(),
        crossing->onSecond > 1 ? second.p1() : second.p2());
}

// The line, and what it lacks to the point where it meets the other.
QPolygonF Extended(const QLineF& line, QPointF crossing, double part)
{
    // The part is 0 at p1 and 1 at p2, so at most one end gives way to the crossing, and none if
    // it lies on the line.
    return {part < 0 ? crossing : line.p1(), part > 1 ? crossing : line.p2()};
}

// The circle through three of the points; nothing before they are placed.
std::optional<FittedCircle> CircleAt(const QPolygonF& points, qsizetype first)
{
    return points.size() < first + 3 ? std::nullopt
                                     : FitCircle(points[first], points[first + 1], points[first + 2]);
}

void AddCircle(GraphicFigure& figure, const DrawingStyle& style, const std::optional<FittedCircle>& circle)
{
    constexpr double kCross = 10;
    if (!circle)
        return;
    const QPointF across(style.Length(kCross), 0);
    const QPointF down(0, style.Length(kCross));
    figure.lines.push_back(CircleLine(circle->centre, circle->radius));
    figure.lines.push_back({circle->centre - across, circle->centre + across});
    figure.lines.push_back({circle->centre - down, circle->centre + down});
}

}

GraphicFigure DrawAngleOfLines(const GraphicContext& context, const Graphic& graphic)
{
    constexpr double kArcRadius = 50;
    const QPolygonF p = context.ToScreen(graphic.points);
    // With three points the second line has no end yet, so only the first is drawn.
    if (p.size() < 4)
        return {.lines = {p.first(std::min<qsizetype>(p.size(), 2))}};
    const QLineF first(p[0], p[1]);
    const QLineF second(p[2], p[3]);
    GraphicFigure figure{
        .text = AngleText(AngleBetween(first, second)), .anchor = p[0], .beside = p.boundingRect()};
    const auto crossing = CrossLines(first, second);
    if (!crossing) {
        figure.lines = {{p[0], p[1]}, {p[2], p[3]}};
        return figure;
    }
    const QPointF x = crossing->point;
    figure.anchor = x;
    figure.lines = {Extended(first, x, crossing->onFirst), Extended(second, x, crossing->onSecond)};
    // Arcs are drawn only where the lines themselves cross, not where one had to be extended.
    if (std::min(crossing->onFirst, crossing->onSecond) < 0
        || std::max(crossing->onFirst, crossing->onSecond) > 1)
        return figure;
    // Finds the end of the second line that is nearer in angle to p[0], so that the arcs fill the
    // two opposite sharp angles. If p[2] is 60 away, p[3] is 120 away, and the arcs join p[0] with
    // p[2] and p[1] with p[3].
    const bool isSmallToThird = SmallAngle(x, p[0], p[2]) < SmallAngle(x, p[0], p[3]);
    const double radius = context.style.Length(kArcRadius);
    figure.lines.push_back(SmallArc(x, p[0], isSmallToThird ? p[2] : p[3], radius));
    figure.lines.push_back(SmallArc(x, p[1], isSmallToThird ? p[3] : p[2], radius));
    return figure;
}

GraphicFigure DrawPalmarAngle(const GraphicContext& context, const Graphic& graphic)
{
    const QPolygonF p = context.ToScreen(graphic.points);
    const auto a = CircleAt(p, 0);
    const auto b = CircleAt(p, 3);
    GraphicFigure figure;
    AddCircle(figure, context.style, a);
    AddCircle(figure, context.style, b);
    // Holds if one of the circles can't be found; with both, the text is replaced below.
    if (p.size() == 8) {
        figure.text = AngleText({});
        figure.beside = p.boundingRect();
    }
    if (p.size() > 6)
        figure.lines.push_back(p.sliced(6));
    if (!a || !b)
        return figure;

    // The axis goes on beyond the lower centre, where the line is drawn once more.
    const bool isFirstUpper = a->centre.y() <= b->centre.y();
    const QPointF upper = isFirstUpper ? a->centre : b->centre;
    const QPointF lower = isFirstUpper ? b->centre : a->centre;
    // Mirrors the upper centre at the lower one: with y at 100 and 300 the axis ends at 500.
    figure.lines.push_back({upper, 2 * lower - upper});
    if (p.size() < 8)
        return figure;
    // Made to point downwards whichever end was placed first, so that the copy leaves the lower
    // centre on the same side as the prolonged axis.
    const QPointF along = p[6].y() < p[7].y() ? p[7] - p[6] : p[6] - p[7];
    figure.lines.push_back({lower, lower + along});
    figure.anchor = lower;
    figure.text = AngleText(AngleBetween({a->centre, b->centre}, {p[6], p[7]}));
    return figure;
}

GraphicFigure DrawNorbergAngle(const GraphicContext& context, const Graphic& graphic)
{
    constexpr double kAside = 60;
    constexpr double kAbove = 40;
    const QPolygonF p = context.ToScreen(graphic.points);
    const auto a = CircleAt(p, 1);
    const auto b = CircleAt(p, 5);
    GraphicFigure figure;
    for (const auto& circle : {a, b})
        if (circle)
            figure.lines.push_back(CircleLine(circle->centre, circle->radius));
    if (p.size() < 8)
        return figure;

    const auto addSide = [&](QPointF rim, const auto& own, const auto& other) {
        // The text goes to the outer side of its head. While a circle is missing, the first rim
        // counts as left, and the second is compared with it.
        const bool isRight = own && other ? own->centre.x() > other->centre.x() : rim.x() > p[0].x();
        const QPointF place =
            rim + QPointF(context.style.Length(isRight ? kAside : -kAside), -context.style.Length(kAbove));
        const QString text =
            own && other ? AngleText(SmallAngle(own->centre, rim, other->centre)) : AngleText({});
        figure.notes.push_back({own ? own->centre : rim, place, text});
        if (own)
            figure.lines.push_back({own->centre, rim});
    };
    addSide(p[0], a, b);
    addSide(p[4], b, a);
    if (a && b)
        figure.lines.push_back({a->centre, b->centre});
    return figure;
}
