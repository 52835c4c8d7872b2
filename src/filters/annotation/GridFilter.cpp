/*
 * Draws lines at a fixed distance in the patient over the image of a view. ApplyFilter turns the
 * spacing into image pixels, PlaceLines spreads the lines from the middle of each side, and the
 * view's transform brings their ends to the screen. So the grid is laid out on the image and
 * follows its zoom and position.
 */
#include "filters/annotation/GridFilter.h"

#include "filters/drawing/DrawingStyle.h"
#include "filters/measurements/MeasurementSetting.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"

namespace {

constexpr double kMillimetres = 10; // in a centimetre

// The places of lines across a side of the image, and one beyond each end.
std::vector<double> PlaceLines(double length, double step, double offsetPercent)
{
    // The extra step keeps the image covered for offsets up to 100 percent either way. A length of
    // 1000 with a step of 300 gives beside = 3 and lines from -400 to 1400. Places ascend, so
    // ApplyFilter can use the first and last as ends of the crossing lines.
    const int beside = static_cast<int>(std::ceil(length / 2 / step)) + 1;
    std::vector<double> places;
    for (int i = -beside; i <= beside; ++i)
        places.push_back(length / 2 + (i + offsetPercent / 100) * step);
    return places;
}

}

TGridFilter::TGridFilter()
    : TFilter(filterid::Grid, filtercategory::Annotations, QStringLiteral("Grid Filter"))
{
}

std::shared_ptr<IFilterSetting> TGridFilter::CreateFilterSetting()
{
    return std::make_shared<TGridFS>(shared_from_this());
}

std::shared_ptr<IFilterSetting> TGridFilter::StartSetting(IViewItem& view)
{
    const auto setting = TFilter::StartSetting(view);
    setting->SetActive(false);
    return setting;
}

bool TGridFilter::ApplyFilter(IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting* setting)
{
    const auto* own = dynamic_cast<TGridFS*>(setting);
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    const auto image = view ? view->GetImageItem() : nullptr;
    // False means that the arguments don't suit this filter; having nothing to draw still returns
    // true.
    if (!own || !bitmap || !image)
        return false;

    const GridValues values = own->GetValues();
    const QSizeF pixel = PixelSizeOf(*view);
    if (pixel.isEmpty() || values.spacing <= 0)
        return true;
    // Width and height are converted apart, so cells stay square in the patient even if pixels
    // aren't. 5 cm at 0.1 mm per pixel are 500 pixels.
    const QSizeF step(
        values.spacing * kMillimetres / pixel.width(), values.spacing * kMillimetres / pixel.height());
    if (std::min(step.width(), step.height()) < 1)
        return true; // lines so close would cover the image
    const auto columns = PlaceLines(image->GetWidth(), step.width(), values.offset.x());
    const auto rows = PlaceLines(image->GetHeight(), step.height(), values.offset.y());

    const auto transform = view->GetTransformInfo();
    std::vector<QLineF> lines;
    for (const double x : columns)
        lines.emplace_back(
            transform->ImageToScreen({x, rows.front()}), transform->ImageToScreen({x, rows.back()}));
    for (const double y : rows)
        lines.emplace_back(
            transform->ImageToScreen({columns.front(), y}), transform->ImageToScreen({columns.back(), y}));

    QPainter painter(&bitmap->GetImage());
    // Difference with a white pen turns a grey of 200 into 55; a black pen would change nothing in
    // this mode.
    const bool inverts = values.colour == QColor(Qt::black);
    if (inverts)
        painter.setCompositionMode(QPainter::CompositionMode_Difference);
    painter.setPen(DrawingStyle(*view).Pen(inverts ? Qt::white : values.colour));
    painter.drawLines(lines.data(), static_cast<int>(lines.size()));
    return true;
}
