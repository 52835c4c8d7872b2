// The base class of filters whose strength the user tunes.
#pragma once

#include "filters/enhancement/FilterProperty.h"
#include "filters/framework/Filter.h"

// Works on the raw pixels. It runs in macros; a view has a setting for it only when somebody gives it one.
class TPropertiesFilter : public TFilter
{
public:
    TPropertiesFilter(
        std::string_view filterID, const QString& serviceName, FilterProperties properties = {});

    // The numbers that can be tuned, with their usual values.
    const FilterProperties& GetProperties() const { return m_properties; }
    virtual void ApplyProperties(IFilterSetting& /*setting*/, const FilterProperties& /*properties*/) { }

    std::shared_ptr<IFilterSetting> StartSetting(IViewItem&) override { return nullptr; }
    bool CanHandle(IViewItem& view) const override; // grey images

private:
    const FilterProperties m_properties;
};

// Runs steps one after the other, each on what the last one made, and ends in the destination. The source
// stays as it is; without steps it is copied. False as soon as one fails.
bool ApplyInTurn(int steps, IImgBuffer& source, IImgBuffer& destination,
    const std::function<bool(int step, IImgBuffer& from, IImgBuffer& to)>& apply);

void CopyPixels(IImgBuffer& source, IImgBuffer& destination);
