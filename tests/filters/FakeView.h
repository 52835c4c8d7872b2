// A view with real filter settings, for tests of single filters.
#pragma once

#include "filters/framework/FilterSettingsList.h"
#include "support/TestBuffers.h"
#include "support/TestViews.h"

class FakeView : public TestView
{
public:
    explicit FakeView(std::shared_ptr<const TFilterCategoryMap> map = std::make_shared<TFilterCategoryMap>())
        : m_settings(std::move(map))
    {
    }

    TFilterSettingsList& Settings() { return m_settings; }
    IFilterSettingsList& GetFilterSettings() const override { return m_settings; }

private:
    mutable TFilterSettingsList m_settings;
};
