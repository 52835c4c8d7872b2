// Frames around images.
#pragma once

#include <QPen>

class QPainter;

// The pen's whole width lies inside the rectangle. The dashes of dashed pens have the same length on every
// monitor; between them lies the gap colour.
void DrawStyledFrame(QPainter& painter, const QRect& rect, const QPen& pen, const QColor& gapColour);
