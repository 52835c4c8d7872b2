// The picture that annotations are drawn on.
#pragma once

#include "filters/drawing/DrawingStyle.h"

struct Sheet
{
    QPainter& painter;
    DrawingStyle style;
    QSizeF size;     // pixels
    double edge = 0; // distance from the edge that stays free for the frame of the tile
    // On images of a breast the ruler and long texts stand on the side where no tissue is.
    bool isRulerLeft = true;

    // Distances of a ruler from the edge of the picture, and of what stands behind it.
    double RulerPlace() const { return edge + style.Length(3); }
    double TickLength() const { return style.Length(7); }
    double PlaceBehindRuler() const { return RulerPlace() + TickLength() + style.Length(3); }
};
