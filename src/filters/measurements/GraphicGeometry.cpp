/*
 * Writes measured numbers as text in the user's locale and does the plane geometry that the kinds
 * of graphics share. The functions keep no state and build on each other: fitting a circle crosses
 * two lines, a full circle is an arc of 360 degrees, and the distance to a line is the least of
 * those to its sides. Input without length or area gives 0 or nothing instead of a division by
 * zero.
 */
#include "filters/measurements/GraphicGeometry.h"

#include <QLineF>
#include <QLocale>

#include <cmath>
#include <numbers>

namespace {

constexpr double kDegrees = 180 / std::numbers::pi;

double Length(QPointF d)
{
    return std::hypot(d.x(), d.y());
}

double DistanceToSegment(QPointF point, QPointF a, QPointF b)
{
    const QPointF along = b - a;
    const double square = QPointF::dotProduct(along, along);
    // The foot of the perpendicular, held between the ends of the segment. When both ends coincide
    // it is 0, and the distance is that to a.
    const double part = square > 0 ? std::clamp(QPointF::dotProduct(point - a, along) / square, 0.0, 1.0) : 0;
    return Length(point - (a + part * along));
}

double Cross(QPointF a, QPointF b)
{
    return a.x() * b.y() - a.y() * b.x();
}

QLocale NumberLocale()
{
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    return locale;
}

// How many decimals a number needs to have three digits that tell something.
int DecimalsFor(double value)
{
    constexpr int kUsual = 2;
    constexpr int kMost = 12;
    const double size = std::abs(value);
    // For 0.0123 the logarithm is about -1.9, rounded down to -2, which gives 2 + 2 = 4 decimals.
    // Zero must stay out, as it has no logarithm.
    return size > 0 && size < 1
        ? std::clamp(kUsual - static_cast<int>(std::floor(std::log10(size))), kUsual, kMost)
        : kUsual;
}

QString ShortText(double value, int decimals)
{
    const QLocale locale = NumberLocale();
    QString text = locale.toString(value, 'f', decimals);
    // 12.50 becomes 12.5, and 100.00 stops at the separator and becomes 100. It takes at least one
    // decimal for that: without a separator the zeros of 100 itself would go.
    while (text.endsWith(locale.zeroDigit()))
        text.chop(1);
    if (text.endsWith(locale.decimalPoint()))
        text.chop(locale.decimalPoint().size());
    return text;
}

}

QString MeasureText(double value)
{
    return ShortText(value, 2);
}

QString FixedText(double value)
{
    return NumberLocale().toString(value, 'f', DecimalsFor(value));
}

QString ValueText(double value)
{
    return ShortText(value, DecimalsFor(value));
}

double OrientedAngle(QPointF vertex, QPointF a, QPointF b)
{
    const QPointF u = a - vertex;
    const QPointF w = b - vertex;
    if (u.isNull() || w.isNull())
        return 0;
    const double angle =
        std::atan2(u.x() * w.y() - u.y() * w.x(), QPointF::dotProduct(u, w)) * kDegrees; // y grows downwards
    return angle < 0 ? angle + 360 : angle;
}

QPolygonF ArcLine(QPointF centre, double radius, QPointF start, double sweep)
{
    constexpr double kError = 0.1; // of the line from the circle, in pixels
    // A chord over this angle strays from the circle by kError at its middle. A radius of 50 gives
    // about 7.25 degrees, so 50 chords for a full circle. The limit of 1 keeps a tiny radius
    // within the range of the arc cosine.
    const double step = 2 * std::acos(1 - std::min(kError / radius, 1.0)) * kDegrees;
    const double first = std::atan2(start.y() - centre.y(), start.x() - centre.x());
    const int count = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / step)));
    QPolygonF arc;
    for (int i = 0; i <= count; ++i) {
        const double angle = first + sweep / kDegrees * i / count;
        arc << centre + radius * QPointF(std::cos(angle), std::sin(angle));
    }
    return arc;
}

QPolygonF CircleLine(QPointF centre, double radius)
{
    return ArcLine(centre, radius, centre + QPointF(1, 0), 360);
}

std::optional<LineCrossing> CrossLines(const QLineF& first, const QLineF& second)
{
    constexpr double kParallel = 1e-7;
    const QPointF u = first.p2() - first.p1();
    const QPointF v = second.p2() - second.p1();
    const double cross = Cross(u, v);
    if (std::abs(cross) < kParallel)
        return {};
    const QPointF between = second.p1() - first.p1();
    // Taking the cross product with v removes the second line's unknown from the equation of both
    // lines, and that with u removes the first's.
    const double onFirst = Cross(between, v) / cross;
    return LineCrossing{first.p1() + onFirst * u, onFirst, Cross(between, u) / cross};
}

// The centre is where the lines meet that halve two chords at right angles.
std::optional<FittedCircle> FitCircle(QPointF a, QPointF b, QPointF c)
{
    const auto halving = [](QPointF from, QPointF to) {
        const QPointF middle = (from + to) / 2;
        return QLineF(middle, middle + QPointF(from.y() - to.y(), to.x() - from.x()));
    };
    // Two equal points give a halving line without direction, so that CrossLines finds nothing.
    const auto centre = CrossLines(halving(a, b), halving(b, c));
    return centre ? std::optional(FittedCircle{centre->point, Length(a - centre->point)}) : std::nullopt;
}

double PolygonArea(const QPolygonF& polygon)
{
    double doubled = 0;
    // The remainder leads from the last point back to the first. Crosses of 0, 4, 4 and 0 for a
    // square with sides of 2 make 8, twice its area.
    for (qsizetype i = 0; i < polygon.size(); ++i)
        doubled += Cross(polygon[i], polygon[(i + 1) % polygon.size()]);
    return std::abs(doubled) / 2;
}

// Sides that only touch each other don't count.
bool CrossesItself(const QPolygonF& line)
{
    const auto side = [](QPointF a, QPointF b, QPointF point) { return Cross(b - a, point - a); };
    // Neighbouring sides share a point, so k skips one. The side from the last point to the first
    // is tested just when the line repeats its first point.
    for (qsizetype i = 1; i < line.size(); ++i)
        for (qsizetype k = i + 2; k < line.size(); ++k) {
            const QPointF a = line[i - 1], b = line[i], c = line[k - 1], d = line[k];
            if (side(a, b, c) * side(a, b, d) < 0 && side(c, d, a) * side(c, d, b) < 0)
                return true;
        }
    return false;
}

double DistanceToLine(QPointF point, const QPolygonF& line)
{
    // Without points the distance is infinite, so that no limit is met.
    double least = line.isEmpty() ? HUGE_VAL : Length(point - line.first());
    for (qsizetype i = 1; i < line.size(); ++i)
        least = std::min(least, DistanceToSegment(point, line[i - 1], line[i]));
    return least;
}
