// Sizes of marks that belong to the image, like the letter of its side.
#pragma once

class IImageItem;
class IViewItem;

// What is so large on an image of 512 pixels that is shown pixel for pixel at 125 dots an inch, in pixels of
// the view at that resolution: it keeps its proportion to the image. Raises for a view without an image.
int ScaledSize(const IViewItem* view, int dpi, double size);
// The same for an image at a zoom.
double ScaledSize(const IImageItem& image, double zoom, int dpi, double size);
