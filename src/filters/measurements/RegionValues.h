// What the pixels in a part of an image say.
#pragma once

#include "interfaces/FrameFacts.h"

#include <QRectF>

#include <functional>
#include <vector>

class IImageItem;

// A part of an image, in pixels from its top left corner.
struct ImageRegion
{
    QRectF bounds;
    // Where a horizontal line at that height enters and leaves the region, in turn, from the left.
    std::function<void(double y, std::vector<double>& crossings)> cut;
};

ImageRegion PolygonRegion(const QPolygonF& polygon); // what lies inside an odd number of loops
ImageRegion EllipseRegion(QPointF centre, QSizeF radii);

// What the stored values of a region add up to.
struct ValueSums
{
    std::int64_t count = 0;
    PixelRange range{}; // only valid when count isn't 0
    std::int64_t sum = 0;
    std::uint64_t squares = 0;

    double Mean() const;
    double Deviation() const; // of a sample; 0 for less than two values
};

// The sums over all pixels whose middle lies in the region, without padding. Nothing for colours, and while
// the pixels aren't in memory. Any thread.
std::optional<ValueSums> SumValues(IImageItem& image, int frame, const ImageRegion& region);
