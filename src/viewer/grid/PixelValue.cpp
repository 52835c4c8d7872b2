#include "viewer/grid/PixelValue.h"

#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"

#include <cmath>

std::optional<double> PixelValueAt(const IViewItem& view, QPoint point)
{
    constexpr int kSignedOffset = 32768; // signed values are kept raised by it
    const auto image = view.GetImageItem();
    const auto buffer = image ? image->GetImageBuffer(view.GetFrameIndex()) : nullptr;
    if (!buffer || buffer->GetBytesPerPixel() != 2)
        return {};

    const QPointF place = view.GetTransformInfo()->ScreenToImage(point + QPointF(0.5, 0.5));
    const int x = static_cast<int>(std::floor(place.x()));
    const int y = static_cast<int>(std::floor(place.y()));
    if (!QRect(0, 0, buffer->GetWidth(), buffer->GetHeight()).contains(x, y))
        return {};

    const ReadGuard guard(buffer->GetSync());
    const int stored = buffer->GetWords(y)[x] - (image->GetPixelDescription().isSigned ? kSignedOffset : 0);
    const Rescale rescale = image->GetFrameFacts(view.GetFrameIndex()).rescale;
    return rescale.Rounded(rescale.ToUnits(stored));
}
