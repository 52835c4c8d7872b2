// Brings a frame's decoded pixels into a buffer of the filter chain.
#pragma once

#include "filters/framework/Filter.h"

// For views that need a copy of the frame of their own; others begin with the buffer that the image keeps.
class TRawFetchFilter : public TFilter
{
public:
    TRawFetchFilter();
    std::shared_ptr<IFilterSetting> StartSetting(IViewItem&) override { return nullptr; }
    // Asks for pixels that aren't in memory and gives false until they are.
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};
