// Drawings on stored images: planes of one bit a pixel.
#pragma once

#include "filters/measurements/Graphic.h"
#include "interfaces/Geometry.h"

#include <QImage>

class IViewItem;
class TDataset;
class TDicomObject;

// In the size of the turned image, white on black.
QImage DrawGraphics(IViewItem& view, const std::vector<Graphic>& graphics, Orientation orientation);

// Overlays may lie in spare bits of the pixels. They get data of their own, so that others can take the place
// of the pixels.
void SeparateOverlays(TDicomObject& image);

// Nothing of the image's overlays is left outside this part of its pixels.
void CoverOverlays(TDataset& image, const QRect& uncovered);

// The label of overlays that hold nothing but lines and results: they name nobody.
inline constexpr QLatin1String kMeasurementsLabel("KORVU MEASUREMENTS");
// Whether somebody has typed a text among these.
bool HasTypedText(const std::vector<Graphic>& graphics);

// Takes the first overlay group that is free; false when there is none.
bool PutOverlay(TDataset& image, const QImage& drawing, const QString& label = {});

// Writes the drawing into the 16-bit pixels, with an edge of so many pixels around it.
void BurnIn(TDataset& image, const QImage& drawing, std::uint16_t value, int edge, std::uint16_t edgeValue);
