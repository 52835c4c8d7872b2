/*
 * Gets pixel values from the range that SumValues finds in a region of the image; a single pixel
 * is a region of 1 by 1, whose minimum is its value.
 */
#include "viewer/grid/PixelValue.h"

#include "filters/measurements/RegionValues.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"

namespace {

// The range of the values in a rectangle of the image; what lies beside the image doesn't count.
std::optional<PixelRange> RangeOf(const IViewItem& view, const QRect& pixels)
{
    const auto image = view.GetImageItem();
    const auto sums =
        image ? SumValues(*image, view.GetFrameIndex(), PolygonRegion(QRectF(pixels))) : std::nullopt;
    return sums && sums->count > 0 ? std::optional(sums->range) : std::nullopt;
}

}

std::optional<double> PixelValueAt(const IViewItem& view, QPoint point)
{
    // The middle of the screen pixel is taken. Rounding must go down, since a cast would turn -0.3
    // into pixel 0, which lies in the image.
    const QPointF place = view.GetTransformInfo()->ScreenToImage(point + QPointF(0.5, 0.5));
    const QPoint pixel(static_cast<int>(std::floor(place.x())), static_cast<int>(std::floor(place.y())));
    const auto stored = RangeOf(view, QRect(pixel, QSize(1, 1)));
    if (!stored)
        return {};
    const Rescale rescale = view.GetImageItem()->GetFrameFacts(view.GetFrameIndex()).rescale;
    return rescale.Rounded(rescale.ToUnits(stored->minimum));
}

std::optional<PixelRange> ValuesIn(const IViewItem& view, QRect rectangle)
{
    const auto transform = view.GetTransformInfo();
    // bottomRight() is the last pixel inside, hence one more. A mirrored image swaps the corners,
    // which normalized() puts right; pixels partly covered count too.
    const QRectF onImage(transform->ScreenToImage(rectangle.topLeft()),
        transform->ScreenToImage(rectangle.bottomRight() + QPoint(1, 1)));
    return RangeOf(view, onImage.normalized().toAlignedRect());
}
