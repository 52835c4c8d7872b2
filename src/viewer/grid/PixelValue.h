// What the image says at a point.
#pragma once

#include <QPoint>

#include <optional>

class IViewItem;

// The value under a point of the view's tile in the units of the modality, as Hounsfield units. Nothing
// beside the image, and for colours.
std::optional<double> PixelValueAt(const IViewItem& view, QPoint point);
