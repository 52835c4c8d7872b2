// Angles between lines that are found first, for the table of kinds.
#pragma once

#include "filters/measurements/Graphic.h"

// The angle between two lines, with two points for each.
GraphicFigure DrawAngleOfLines(const GraphicContext& context, const Graphic& graphic);
// Three points on each of two circles, and two of a line: the angle between it and the axis of the circles.
GraphicFigure DrawPalmarAngle(const GraphicContext& context, const Graphic& graphic);
// For each hip the rim of its socket and three points on the head of the femur: the angles between the rims
// and the axis of the heads.
GraphicFigure DrawNorbergAngle(const GraphicContext& context, const Graphic& graphic);
