// What the image says at a point.
#pragma once

#include "interfaces/FrameFacts.h"

#include <QRect>

class IViewItem;

// The value under a point of the view's tile in the units of the modality, as Hounsfield units. Nothing
// beside the image, and for colours.
std::optional<double> PixelValueAt(const IViewItem& view, QPoint point);

// The lowest and highest stored values of the image in a rectangle of the tile; nothing there as well.
std::optional<PixelRange> ValuesIn(const IViewItem& view, QRect rectangle);
