// Draws the overlay planes of DICOM images.
#pragma once

#include "filters/framework/ValueSetting.h"
#include "filters/overlay/OverlayPlanes.h"

struct ImageOverlayValues
{
    static constexpr char kSettingName[] = "TImgOverlayFS";

    std::shared_ptr<TOverlayPlanes> planes; // of the view's image
};
using TImgOverlayFS = TValueSetting<ImageOverlayValues>;

// Draws the planes in white over the image. An inactive setting hides them in one view.
class TImgOverlayFilter : public TFilter
{
public:
    TImgOverlayFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    // None for images without overlays.
    std::shared_ptr<IFilterSetting> StartSetting(IViewItem& view) override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};
