#pragma once

#include "viewer/grid/DisplayFormat.h"

class QColor;
class QPainter;

// The images of a film as boxes. Nothing when the text is no display format.
void DrawDisplayFormat(QPainter& painter, const QRect& area, const QColor& fill, const QColor& pen, int gap,
    const QString& format, bool isLandscape = false);
