// Hides what lies around the part of an image that matters.
#pragma once

#include "filters/framework/Filter.h"
#include "filters/measurements/Graphic.h"

class QImage;
class TTransformInfo;

// A row of the table of kinds. The user drags the edges of a shutter; only its own command removes it.
const GraphicKind* ShutterKind();
GraphicFigure DrawRectangle(const GraphicContext& context, const Graphic& graphic);
void PutCornersInOrder(const GraphicContext& context, Graphic& graphic); // the upper left one is the first

bool HasShutter(const IViewItem& view);
void RemoveShutters(IViewItem& view);

// The part of a picture of the view that its shutters leave free.
QRect FindUncovered(const IViewItem& view, const TTransformInfo& transform, const QRect& picture);

// Blackens all of the view's picture outside its shutters.
void CoverOutsideShutters(const IViewItem& view, QImage& picture);

// Blackens what lies outside the shutters, also while measurements are switched off or the images play.
class TShutterFilter : public TFilter
{
public:
    TShutterFilter();

    bool IsApplicable(IViewPort&, const MouseInput&) const override { return false; }
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};
