#include "filters/measurements/MeasurementsFilter.h"

#include "filters/measurements/GraphicPainter.h"
#include "foundation/services/Log.h"

TMeasurementsFilter::TMeasurementsFilter()
    : TFilter(filterid::Measurements, filtercategory::Overlays, QStringLiteral("Measurements Filter"))
{
}

std::shared_ptr<IFilterSetting> TMeasurementsFilter::CreateFilterSetting()
{
    return std::make_shared<TMeasurementsFS>(shared_from_this());
}

bool TMeasurementsFilter::ApplyFilter(
    IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TMeasurementsFS*>(setting);
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    if (!own || !bitmap || !view)
        return false;

    const MeasurementValues values = own->GetValues();
    const bool isForScreen = view->IsForScreen();
    QPainter painter(&bitmap->GetImage());
    const auto paint = [&](const Graphic& graphic, GraphicLook look) {
        if (graphic.frame.value_or(view->GetFrameIndex()) == view->GetFrameIndex())
            PaintGraphic(painter, MakeGraphicContext(*view, values.calibration, graphic.frame), graphic,
                isForScreen ? look : GraphicLook::Printed);
    };
    for (std::size_t i = 0; i < values.graphics.size(); ++i)
        paint(values.graphics[i], i == values.selected ? GraphicLook::Selected : GraphicLook::Shown);
    if (values.draft && isForScreen)
        paint(*values.draft, GraphicLook::Shown);
    return true;
}
