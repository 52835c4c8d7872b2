// Draws what the user has measured, and is the tool that he measures with.
#pragma once

#include "filters/measurements/MeasurementSetting.h"

class TMeasurementsFilter : public TFilter
{
public:
    TMeasurementsFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
    bool IsApplicable(IViewPort&, const MouseInput&) const override { return false; }
};
