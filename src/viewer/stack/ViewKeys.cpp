#include "viewer/stack/ViewKeys.h"

#include "filters/transform/TransformationFilter.h"
#include "interfaces/DataItem.h"

#include <QKeyEvent>

namespace {

constexpr double kStep = 0.03; // of the image
constexpr double kZoneZoom = 2.8;
constexpr double kZoomStep = 0.1;
constexpr double kLargestZoom = 512;

// Where a key lies on the keypad, from its middle: to the right and down.
QPoint PlaceOnKeypad(int digit)
{
    return {(digit - 1) % 3 - 1, 1 - (digit - 1) / 3};
}

// A part of the image in a direction of the screen, in image pixels.
QPointF OnImage(QPointF part, const TransformationValues& values, QSizeF imageSize)
{
    const QSizeF shown = values.orientation.Map(imageSize);
    return values.orientation.Inverse().MapDirection({part.x() * shown.width(), part.y() * shown.height()});
}

// The image goes the way that the key points; the middle key centres it.
void MoveImage(TransformationValues& values, QPoint key, QSizeF imageSize)
{
    if (key.isNull())
        values.centre = {};
    else
        values.centre -= OnImage(QPointF(key) * kStep, values, imageSize) / values.zoomFactor;
}

void ShowZone(TransformationValues& values, QPoint key, QSizeF imageSize, const TTransformInfo& shown)
{
    values.zoomFactor = kZoneZoom;
    values.centre = {};
    TTransformInfo::Placement placement = shown.GetPlacement();
    placement.scale = kZoneZoom * placement.fitScale;
    if (placement.scale > 0)
        values.centre -= PanOf(values, placement); // an image that leans at one side isn't in the middle
    values.centre += OnImage(QPointF(key) / 3, values, imageSize);
}

void Zoom(TransformationValues& values, bool enlarges)
{
    if (enlarges && values.zoomFactor < kLargestZoom)
        values.zoomFactor += kZoomStep;
    else if (!enlarges && values.zoomFactor >= 1 + kZoomStep)
        values.zoomFactor -= kZoomStep;
}

}

bool ChangeViewByKey(IViewPort& viewPort, const QKeyEvent& event)
{
    const int key = event.key();
    const int digit = event.modifiers().testFlag(Qt::KeypadModifier) ? key - Qt::Key_0 : -1;
    const bool isDigit = digit >= 0 && digit <= 9;
    const bool hasCtrl = event.modifiers().testFlag(Qt::ControlModifier);
    const bool isZoom = !hasCtrl && (key == Qt::Key_Plus || key == Qt::Key_Minus);
    if (!isZoom && (!isDigit || (digit == 0 && !hasCtrl)))
        return false;

    const auto view = viewPort.GetViewItem();
    const auto image = view ? view->GetImageItem() : nullptr;
    if (!image || !view->FindFilterSetting(filterid::Transformation))
        return false;
    const QSizeF size = GetContentSize(*image);
    ReplaceSetting<TLTransformationFS>(
        *GetLTransformFilter(), *view, ScopeOf(viewPort), [&](TransformationValues& values) {
            if (isZoom) {
                Zoom(values, key == Qt::Key_Plus);
            } else if (digit == 0) {
                values.zoomFactor = 1;
                values.centre = {};
            } else if (hasCtrl) {
                ShowZone(values, PlaceOnKeypad(digit), size, *view->GetTransformInfo());
            } else {
                MoveImage(values, PlaceOnKeypad(digit), size);
            }
        });
    return true;
}
