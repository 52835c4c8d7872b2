// How large things are in the patient.
#pragma once

#include "filters/annotation/Sheet.h"

// The distance between two ticks.
struct RulerStep
{
    double pixels = 0; // 0: nothing to draw
    QString text{};    // what that is in the patient: "5cm/LE"
};

// The longest round distance of which the picture has room for enough. A pixel's size is in millimetres.
RulerStep ChooseRulerStep(QSizeF picture, double pixelSize);

// Draws a ruler at the upper edge and one at the side. What a step is in the patient stands where no other
// text does.
void DrawRulers(const Sheet& sheet, double pixelSize, const std::vector<QRectF>& texts);
