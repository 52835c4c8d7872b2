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
    const double part = square > 0 ? std::clamp(QPointF::dotProduct(point - a, along) / square, 0.0, 1.0) : 0;
    return Length(point - (a + part * along));
}

}

QString MeasureText(double value)
{
    QLocale locale;
    locale.setNumberOptions(QLocale::OmitGroupSeparator);
    QString text = locale.toString(value, 'f', 2);
    while (text.endsWith(locale.zeroDigit()))
        text.chop(1);
    if (text.endsWith(locale.decimalPoint()))
        text.chop(locale.decimalPoint().size());
    return text;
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

double DistanceToLine(QPointF point, const QPolygonF& line)
{
    double least = line.isEmpty() ? HUGE_VAL : Length(point - line.first());
    for (qsizetype i = 1; i < line.size(); ++i)
        least = std::min(least, DistanceToSegment(point, line[i - 1], line[i]));
    return least;
}
