// Sharpens images.
#pragma once

#include "filters/enhancement/PropertiesFilter.h"
#include "filters/framework/ValueSetting.h"

// The defaults agree with those that the constructor of THighPassFilter gives its properties;
// change them together. Factor 3 means a gain of 0.3.
struct HighPassValues
{
    static constexpr char kSettingName[] = "THighPassFilterSetting";

    int kernelSize = 20; // tenths of a millimetre
    double factor = 3;   // ten times the gain of the details
};

using THighPassFilterSetting = TValueSetting<HighPassValues>;

class THighPassFilter : public TPropertiesFilter
{
public:
    // The property names given here are the ones that ApplyProperties looks up.
    THighPassFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    void ApplyProperties(IFilterSetting& setting, const FilterProperties& properties) override;
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;
};
