// The texts in the corners of a picture.
#pragma once

#include "filters/annotation/AnnotationLayouts.h"
#include "filters/annotation/Sheet.h"

using CornerTexts = std::array<QString, kCornerLines>;

enum class CornerPlaces
{
    FourCorners,
    RulerSide // all on the side of the ruler, for prints of a breast
};

// Letters become smaller until the texts leave the middle of the picture free. Where that isn't enough, long
// texts are shortened and inner lines left out; the line nearest to the edge always stays.
void DrawCornerTexts(const Sheet& sheet, CornerTexts texts, CornerPlaces places, const QColor& colour);
