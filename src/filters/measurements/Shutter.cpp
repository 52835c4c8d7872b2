/*
 * Blackens what lies outside the rectangular shutters of a view. The shutters are graphics among
 * the view's measurements, with corners in image coordinates. FindUncovered brings each one to the
 * screen and intersects them, and CoverOutsideShutters fills the remainder of the picture.
 * TShutterFilter does this as a filter of its own, reading the measurements' setting instead of
 * the one it is given.
 */
#include "filters/measurements/Shutter.h"

#include "filters/measurements/MeasurementSetting.h"
#include "interfaces/TransformInfo.h"

#include <QRegion>

namespace {

bool IsShutter(const Graphic& graphic)
{
    return graphic.kind == ShutterKind() && graphic.points.size() == 2;
}

// What the shutter leaves free of the picture. At a high zoom its corners lie farther away than whole numbers
// reach.
QRect FreePart(const TTransformInfo& transform, const Graphic& shutter, const QRect& picture)
{
    // Corners in order on the image can be swapped on a turned or mirrored screen, hence
    // normalized.
    const QRectF shown =
        QRectF(transform.ImageToScreen(shutter.points[0]), transform.ImageToScreen(shutter.points[1]))
            .normalized()
        & QRectF(picture);
    const QPoint topLeft(RoundHalfUp(shown.left()), RoundHalfUp(shown.top()));
    // QRect includes its bottom right pixel, hence the - 1: from 10.4 to 20.6 the columns 10 to 20
    // stay free. A shutter wholly outside the picture gives an empty rectangle, and all is
    // covered.
    return {topLeft, QPoint(RoundHalfUp(shown.right()) - 1, RoundHalfUp(shown.bottom()) - 1)};
}

}

const GraphicKind* ShutterKind()
{
    static const GraphicKind* const kind = FindGraphicKind(QStringLiteral("TRectangularShutter"));
    return kind;
}

GraphicFigure DrawRectangle(const GraphicContext& context, const Graphic& graphic)
{
    if (graphic.points.size() < 2)
        return {};
    const QRectF rect(context.ToScreen(graphic.points[0]), context.ToScreen(graphic.points[1]));
    return {.lines = {QPolygonF(rect)}};
}

// Needs two points. Corners (50, 10) and (20, 40) become (20, 10) and (50, 40).
void PutCornersInOrder(const GraphicContext&, Graphic& graphic)
{
    const QRectF rect = QRectF(graphic.points[0], graphic.points[1]).normalized();
    graphic.points = {rect.topLeft(), rect.bottomRight()};
}

bool HasShutter(const IViewItem& view)
{
    const auto setting = FindMeasurements(view);
    return setting && std::ranges::any_of(setting->GetValues().graphics, IsShutter);
}

void RemoveShutters(IViewItem& view)
{
    if (const auto setting = FindMeasurements(view))
        EditValues(*setting, nullptr, [](MeasurementValues& values) {
            std::erase_if(values.graphics, IsShutter);
            // Erasing shifts the graphics behind a shutter, so the selected index could now mean
            // another one.
            values.selected.reset();
        });
    view.Invalidate(); // measurements that are switched off don't repaint it
}

// Several shutters leave free only what they have in common; without one the whole picture is
// free.
QRect FindUncovered(const IViewItem& view, const TTransformInfo& transform, const QRect& picture)
{
    QRect uncovered = picture;
    if (const auto setting = FindMeasurements(view))
        for (const Graphic& graphic : setting->GetValues().graphics)
            if (IsShutter(graphic))
                uncovered &= FreePart(transform, graphic, picture);
    return uncovered;
}

void CoverOutsideShutters(const IViewItem& view, QImage& picture)
{
    QPainter painter(&picture);
    // The difference is a set of rectangles that don't overlap. It is empty if the whole picture
    // is free, and then nothing is painted.
    for (const QRect& part :
        QRegion(picture.rect()) - FindUncovered(view, *view.GetTransformInfo(), picture.rect()))
        painter.fillRect(part, Qt::black);
}

TShutterFilter::TShutterFilter()
    : TFilter(
        "{4D0F4B57-38E1-4F0B-9C55-5A1C6E0B2D94}", filtercategory::Overlays, QStringLiteral("Shutter Filter"))
{
}

bool TShutterFilter::ApplyFilter(IViewItem* view, IImgBuffer*, IImgBuffer& destination, IFilterSetting*)
{
    auto* bitmap = Supports<IBitmapBuffer>(&destination);
    if (!view || !bitmap)
        return false;
    CoverOutsideShutters(*view, bitmap->GetImage());
    return true;
}
