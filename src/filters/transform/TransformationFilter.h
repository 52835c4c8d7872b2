// Places images in their views.
#pragma once

#include "filters/framework/Filter.h"
#include "filters/transform/TransformationSetting.h"

class IImageItem;

// Zooms, pans, turns and mirrors into a buffer of the view's size, and tells the view how its image lies.
class TLTransformationFilter : public TFilter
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
    void ZoomIn(IViewItem& view);         // by a tenth of the whole image
    void ZoomOut(IViewItem& view);
    void ZoomToFit(IViewItem& view); // one image pixel on one screen pixel
    // Shows the image as large as the patient. When the size of the screen or of the pixels isn't known, it
    // is shown pixel for pixel, and the answer is false.
    bool ZoomToRealSize(IViewItem& view);

private:
    template <class Change> void ChangeTransform(IViewItem& view, SettingScope scope, Change change);
};

// Raises when it isn't registered.
std::shared_ptr<TLTransformationFilter> GetLTransformFilter();

// How the image of the view would lie in one of that size.
TTransformInfo PlaceInView(const IViewItem& view, const TransformationValues& values, QSize viewSize);

// How far a frame must be stretched in each direction to show its pixels in their true shape.
QPointF GetPixelAspect(IImageItem& image, int frame);

// The size of what the image shows, in its pixels: without the margins of a picture that was made of others,
// whose content lies in the middle.
QSizeF GetContentSize(IImageItem& image);
