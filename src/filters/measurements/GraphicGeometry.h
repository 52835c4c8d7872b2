// Numbers and shapes that the kinds of graphics have in common.
#pragma once

#include <QLineF>
#include <QPolygonF>
#include <QString>

#include <optional>

// A number with at most two decimals, and with the separator of the user's language.
QString MeasureText(double value);
QString FixedText(double value); // always two decimals, but three digits below 1
QString ValueText(double value); // at most two decimals, or three digits below 1

// The angle by which a turns clockwise around the vertex to reach b: 0 up to 360 degrees. 0 when a side has
// no length.
double OrientedAngle(QPointF vertex, QPointF a, QPointF b);

// An arc that runs clockwise from the direction of a point; angles in degrees.
QPolygonF ArcLine(QPointF centre, double radius, QPointF start, double sweep);

QPolygonF CircleLine(QPointF centre, double radius);

struct FittedCircle
{
    QPointF centre;
    double radius;
};
// The circle through three points; nothing when they lie in a line.
std::optional<FittedCircle> FitCircle(QPointF a, QPointF b, QPointF c);

struct LineCrossing
{
    QPointF point;
    double onFirst; // 0 at the start of the line and 1 at its end
    double onSecond;
};
// Where the lines cross, also beyond their ends; nothing when they are parallel.
std::optional<LineCrossing> CrossLines(const QLineF& first, const QLineF& second);

double PolygonArea(const QPolygonF& polygon);
bool CrossesItself(const QPolygonF& line);

double DistanceToLine(QPointF point, const QPolygonF& line);
