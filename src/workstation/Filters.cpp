#include "workstation/Filters.h"

#include "filters/NullFilter.h"
#include "filters/RawFetchFilter.h"
#include "filters/framework/FilterList.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/services/PluginServices.h"

void RegisterFilters()
{
    TPluginServices& services = TPluginServices::Instance();
    services.Register(std::make_shared<TFilterList>());

    // The order is that in which the filters of one stage run, and their number in every view's settings.
    services.Register<IFilter>(std::make_shared<TRawFetchFilter>());
    services.Register<IFilter>(std::make_shared<TLTransformationFilter>());
    services.Register<IFilter>(std::make_shared<TWindowLevelFilter>());
    services.Register<IFilter>(std::make_shared<TNULLFilter>());
}
