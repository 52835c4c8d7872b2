// The filters that every view needs, for tests and benchmarks of rooms that don't see all of them.
#pragma once

#include "filters/NullFilter.h"
#include "filters/RawFetchFilter.h"
#include "filters/framework/FilterList.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/services/PluginServices.h"

inline void RegisterStandardFilters(TPluginServices& services)
{
    services.Register(std::make_shared<TFilterList>());
    services.Register<IFilter>(std::make_shared<TRawFetchFilter>());
    services.Register<IFilter>(std::make_shared<TLTransformationFilter>());
    services.Register<IFilter>(std::make_shared<TWindowLevelFilter>());
    services.Register<IFilter>(std::make_shared<TNULLFilter>());
}
