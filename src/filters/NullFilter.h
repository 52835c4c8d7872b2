// Copies the finished picture for the viewport.
#pragma once

#include "filters/framework/Filter.h"

// The last stage of every view: the next picture can be drawn while this one is on the screen.
class TNULLFilter : public TFilter
{
public:
    TNULLFilter();
    // Needs neither view nor setting. Buffers of different sizes aren't copied.
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};
