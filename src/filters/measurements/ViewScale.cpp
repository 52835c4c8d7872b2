#include "filters/measurements/ViewScale.h"

#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"
#include "platform/Exception.h"

int ScaledSize(const IViewItem* view, int dpi, double size)
{
    constexpr double kUsualImage = 512;
    constexpr double kUsualDPI = 125;
    if (!view)
        throw Exception(QStringLiteral("ViewItem is not assigned."));
    if (!view->GetDataItem())
        throw Exception(QStringLiteral("ViewItem.DataItem is not assigned."));
    const auto image = view->GetImageItem();
    if (!image)
        throw Exception(QStringLiteral("ViewItem.DataItem does not support IImageItem."));
    const double imageFactor = (image->GetWidth() + image->GetHeight()) / 2.0 / kUsualImage;
    return RoundHalfEven(size * view->GetTransformInfo()->GetScale() * imageFactor * dpi / kUsualDPI);
}
