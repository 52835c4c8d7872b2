#include "viewer/grid/PixelValue.h"

#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"

namespace {

// Of pixels of the image; those beside it don't count.
std::optional<PixelRange> RangeOf(const IViewItem& view, const QRect& pixels)
{
    constexpr int kSignedOffset = 32768; // signed values are kept raised by it
    const auto image = view.GetImageItem();
    const auto buffer = image ? image->GetImageBuffer(view.GetFrameIndex()) : nullptr;
    if (!buffer || buffer->GetBytesPerPixel() != 2)
        return {};
    const QRect part = pixels & QRect(0, 0, buffer->GetWidth(), buffer->GetHeight());
    if (part.isEmpty())
        return {};

    const int offset = image->GetPixelDescription().isSigned ? kSignedOffset : 0;
    const auto padding = image->GetFrameFacts(view.GetFrameIndex()).padding;
    const auto belongsToImage = [&](int word) {
        return !padding || word - offset < padding->minimum || word - offset > padding->maximum;
    };
    const ReadGuard guard(buffer->GetSync());
    std::optional<PixelRange> range;
    for (int y = part.top(); y <= part.bottom(); ++y)
        for (const int word : buffer->GetWords(y).subspan(part.left(), part.width()))
            if (belongsToImage(word)) {
                const int value = word - offset;
                range = range ? PixelRange{std::min(range->minimum, value), std::max(range->maximum, value)}
                              : PixelRange{value, value};
            }
    return range;
}

}

std::optional<double> PixelValueAt(const IViewItem& view, QPoint point)
{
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
    const QRectF onImage(transform->ScreenToImage(rectangle.topLeft()),
        transform->ScreenToImage(rectangle.bottomRight() + QPoint(1, 1)));
    return RangeOf(view, onImage.normalized().toAlignedRect());
}
