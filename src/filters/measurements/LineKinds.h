// Lines and arrows, for the table of kinds.
#pragma once

#include "filters/measurements/Graphic.h"

GraphicFigure DrawLine(const GraphicContext& context, const Graphic& graphic);
GraphicFigure DrawPolyline(const GraphicContext& context, const Graphic& graphic); // tells its length
GraphicFigure DrawArrow(const GraphicContext& context, const Graphic& graphic);
