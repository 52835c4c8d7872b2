// Smooths images.
#pragma once

#include "filters/enhancement/PropertiesFilter.h"
#include "filters/framework/ValueSetting.h"

struct NoiseReductionValues
{
    static constexpr char kSettingName[] = "TNoiseReductionFilterSetting";
    static constexpr int kMostStrength = 10;

    int strength = 1; // how often the picture is smoothed
};

using TNoiseReductionFilterSetting = TValueSetting<NoiseReductionValues>;

class TNoiseReductionFilter : public TPropertiesFilter
{
public:
    TNoiseReductionFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    void ApplyProperties(IFilterSetting& setting, const FilterProperties& properties) override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};

// Each pixel becomes the mean of its four neighbours; those at the edges stay.
void SmoothPixels(IImgBuffer& source, IImgBuffer& destination);
