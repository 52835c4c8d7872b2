// Graphics that enclose a part of the image, for the table of kinds.
#pragma once

#include "filters/measurements/Graphic.h"

// These regions tell their size and the values in it.
GraphicFigure DrawArea(const GraphicContext& context, const Graphic& graphic);
GraphicFigure DrawDensityCircle(const GraphicContext& context, const Graphic& graphic);

// Tells how the user judges what he found there.
GraphicFigure DrawFindingCircle(const GraphicContext& context, const Graphic& graphic);
