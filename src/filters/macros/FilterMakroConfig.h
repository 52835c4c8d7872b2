// Choices about filter macros that outlast the program.
#pragma once

#include "frame/config/ConfigBase.h"
#include "platform/DataFolder.h"

class TFilterMakroConfig : public TConfigBase
{
public:
    TFilterMakroConfig()
        : TConfigBase(kGlobalDataIni)
    {
    }

    ConfigValue<int> LastActivePage{this, "ViewerInternal", "LastActiveFilterPageIndex", 0};
    // New scans can get the standard macro by themselves.
    ConfigValue<bool> ApplyToNewScans{this, "ViewerInternal", "ApplyStandardFilterToNewScans", false};
    ConfigValue<QString> StandardName{this, "ViewerInternal", "StandardFilterName"};
    ConfigValue<QString> StandardCategory{this, "ViewerInternal", "StandardFilterCategory"};
};

inline TFilterMakroConfig& FilterMakroConfig()
{
    return Config<TFilterMakroConfig>();
}
