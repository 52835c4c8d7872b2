// Numbers and shapes that the kinds of graphics have in common.
#pragma once

#include <QPolygonF>
#include <QString>

// At most two decimals, with the separator of the user's language.
QString MeasureText(double value);

// By which a turns clockwise around the vertex to reach b: 0 up to 360 degrees. 0 when a side has no length.
double OrientedAngle(QPointF vertex, QPointF a, QPointF b);

// Clockwise from the direction of a point; angles in degrees.
QPolygonF ArcLine(QPointF centre, double radius, QPointF start, double sweep);

double DistanceToLine(QPointF point, const QPolygonF& line);
