/*
 * Creates the filters and registers them as services, with the filter list before them and the
 * scout service after them. The filters all go in under IFilter, and their sequence matters:
 * TWindowLevelFilter is the seventh, so a filter inserted ahead of it would make it the eighth and
 * shift those that follow. Settings that refer to filters by number would then mean different
 * ones.
 */
#include "workstation/Filters.h"

#include "filters/NullFilter.h"
#include "filters/RawFetchFilter.h"
#include "filters/annotation/AnnotationFilter.h"
#include "filters/annotation/CADFindings.h"
#include "filters/annotation/GridFilter.h"
#include "filters/annotation/ReferenceMark.h"
#include "filters/enhancement/ContextVisionFilter.h"
#include "filters/enhancement/HighPassFilter.h"
#include "filters/enhancement/NoiseReductionFilter.h"
#include "filters/framework/FilterList.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/Shutter.h"
#include "filters/overlay/OverlayFilter.h"
#include "filters/scout/ScoutFilter.h"
#include "filters/scout/ScoutService.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/services/PluginServices.h"
#include "viewer/mpr/MPROverlayFilter.h"

#include <QCoreApplication>

void RegisterFilters()
{
    TPluginServices& services = TPluginServices::Instance();
    // No type is named here, so the list is registered as TFilterList and not as one of the
    // filters.
    services.Register(std::make_shared<TFilterList>());

    // The order is that in which the filters of one stage run, and their number in every view's settings.
    services.Register<IFilter>(std::make_shared<TRawFetchFilter>());
    // Qt knows the program's folder only once the application object exists, so that has to be
    // created first.
    services.Register<IFilter>(
        std::make_shared<TContextVisionFilter>(QCoreApplication::applicationDirPath()));
    services.Register<IFilter>(std::make_shared<THighPassFilter>());
    services.Register<IFilter>(std::make_shared<TNoiseReductionFilter>());
    services.Register<IFilter>(std::make_shared<TFilterMakroFilter>());
    services.Register<IFilter>(std::make_shared<TLTransformationFilter>());
    services.Register<IFilter>(std::make_shared<TWindowLevelFilter>());
    services.Register<IFilter>(std::make_shared<TMPROverlayFilter>()); // measurements on it win the mouse
    services.Register<IFilter>(std::make_shared<TImgOverlayFilter>());
    services.Register<IFilter>(std::make_shared<TShutterFilter>());
    services.Register<IFilter>(std::make_shared<TMeasurementsFilter>());
    // Kept in a variable because the scout service at the end gets this same instance.
    const auto scouts = std::make_shared<TScoutFilter>();
    services.Register<IFilter>(scouts);
    services.Register<IFilter>(std::make_shared<TGridFilter>());
    services.Register<IFilter>(std::make_shared<TAnnotationFilter>());
    services.Register<IFilter>(std::make_shared<TReferenceMarkFilter>());
    const auto findings = std::make_shared<TCADFindingsFilter>();
    // A disabled filter is still registered, so its place and that of TNULLFilter don't depend on
    // this setting.
    findings->SetEnabled(false); // until the user wants to see them
    services.Register<IFilter>(findings);
    services.Register<IFilter>(std::make_shared<TNULLFilter>());

    services.Register(std::make_shared<TScoutService>(scouts));
}
