// Drawings on stored images: planes of one bit a pixel.
#pragma once

#include "filters/measurements/Graphic.h"
#include "interfaces/Geometry.h"

#include <QImage>

class IViewItem;
class TDataset;
class TDicomObject;

// Draws the graphics white on black, in the size of the turned image.
QImage DrawGraphics(IViewItem& view, const std::vector<Graphic>& graphics, Orientation orientation);

// Overlays may lie in spare bits of the pixels. This gives them data of their own, so that the pixels can be
// replaced.
void SeparateOverlays(TDicomObject& image);

// Clears the overlays of the image outside this part of it.
void CoverOverlays(TDataset& image, const QRect& uncovered);

// The label of overlays that hold nothing but lines and results: they name nobody.
inline constexpr QLatin1String kMeasurementsLabel("KORVU MEASUREMENTS");
// Whether the graphics have a text that somebody has typed.
bool HasTypedText(const std::vector<Graphic>& graphics);

// Adds the drawing as an overlay, in the first group that is free. False when none is.
bool PutOverlay(TDataset& image, const QImage& drawing, const QString& label = {});

// Writes the drawing into the 16-bit pixels, with an edge of so many pixels around it.
void BurnIn(TDataset& image, const QImage& drawing, std::uint16_t value, int edge, std::uint16_t edgeValue);
