// Places images in their views.
#pragma once

#include "filters/framework/Filter.h"
#include "filters/interaction/PointerWrap.h"
#include "filters/interaction/RefreshTimer.h"
#include "filters/interaction/ToolCursors.h"
#include "filters/transform/TransformDrag.h"
#include "filters/transform/TransformationSetting.h"

class IImageItem;

// Zooms, pans, turns and mirrors into a buffer of the view's size, and tells the view how its image lies.
class TLTransformationFilter : public TUIFilter
{
public:
    TLTransformationFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;

    // What the user does to a shown image, and to those of the chosen scope. Views without viewport stay as
    // they are.
    void RotateLeft(IViewItem& view);
    void RotateRight(IViewItem& view);
    void FlipHorizontal(IViewItem& view); // exchanges top and bottom
    void FlipVertical(IViewItem& view);   // exchanges left and right
    void ResetTransform(IViewItem& view); // the whole image, as it was taken
    void ZoomToFit(IViewItem& view);      // one image pixel on one screen pixel
    void ZoomToRealSize(IViewItem& view); // as large as the patient; pixel for pixel when sizes aren't known

    void MouseDown(IViewPort& viewPort, const MouseInput& input) override;
    void MouseMove(IViewPort& viewPort, const MouseInput& input) override;
    void MouseUp(IViewPort& viewPort, const MouseInput& input) override;

private:
    struct Drag
    {
        IViewPort* viewPort; // only compared
        TransformDrag movement;
        PointerWrap wrap;
        std::shared_ptr<TLTransformationFS> setting; // once it is more than a click
    };

    template <class Change> void ChangeTransform(IViewItem& view, SettingScope scope, Change change);
    void EndDrag(IViewItem* view);

    std::optional<Drag> m_drag;
    TCursorSaver m_cursor;
    TRefreshTimer m_refresh;
};

// Raises when it isn't registered.
std::shared_ptr<TLTransformationFilter> GetLTransformFilter();

// How far a frame must be stretched in each direction to show its pixels in their true shape.
QPointF GetPixelAspect(IImageItem& image, int frame);
