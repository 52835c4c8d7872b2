// The large letters that tell which side of the patient an image shows.
#pragma once

#include "filters/measurements/Graphic.h"

// The markers in the order of their numbers in files.
enum class SideMarker
{
    Left,
    Right,
    LeftFront,
    RightFront,
    LeftHind,
    RightHind
};

// The kind with which the measuring tool places that marker.
const GraphicKind* SideMarkerKind();
QStringList SideMarkerDetails(SideMarker marker);

// For the table of kinds. There is one marker of a sort on an image.
GraphicFigure DrawSideMarker(const GraphicContext& context, const Graphic& graphic);
bool IsSameSideMarker(const Graphic& graphic, const Graphic& former);
void KeepSideMarkerInside(const GraphicContext& context, Graphic& graphic);
