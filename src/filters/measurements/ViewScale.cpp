/*
 * Scales a mark's size by image size, zoom and output resolution; the overload for views checks
 * the view, then rounds what the other returns.
 */
#include "filters/measurements/ViewScale.h"

#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"
#include "platform/Exception.h"

int ScaledSize(const IViewItem* view, int dpi, double size)
{
    if (!view)
        throw Exception(QStringLiteral("ViewItem is not assigned."));
    if (!view->GetDataItem())
        throw Exception(QStringLiteral("ViewItem.DataItem is not assigned."));
    const auto image = view->GetImageItem();
    if (!image)
        throw Exception(QStringLiteral("ViewItem.DataItem does not support IImageItem."));
    return RoundHalfEven(ScaledSize(*image, view->GetTransformInfo()->GetScale(), dpi, size));
}

double ScaledSize(const IImageItem& image, double zoom, int dpi, double size)
{
    constexpr double kUsualImage = 512;
    constexpr double kUsualDPI = 125;
    // The mean of both sides counts: 1024 x 512 gives 1.5, so a size of 10 at zoom 0.5 and 250 dpi
    // becomes 15.
    const double imageFactor = (image.GetWidth() + image.GetHeight()) / 2.0 / kUsualImage;
    return size * zoom * imageFactor * dpi / kUsualDPI;
}
