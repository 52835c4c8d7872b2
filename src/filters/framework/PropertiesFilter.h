// The base class of filters whose strength the user tunes.
#pragma once

#include "filters/framework/Filter.h"

class TPropertiesFilter : public TFilter
{
public:
    using TFilter::TFilter;

    // The user edited a property: the active view, and those that share its settings, get the new values.
    void PropertiesChanged();

    // Copies the current property values into a setting that is being edited.
    virtual void ApplyProperties(IFilterSetting& /*setting*/) { }
};
