/*
 * Sets up the filter part of the program at start-up. The filter list is registered first, then
 * the filters one by one with the panels that belong to them, then curves, macros and the mouse
 * adapter, and last the mouse tools and commands. Services go through the one TPluginServices
 * instance, while panels, tools and commands go to the plugin manager. The order of the calls in
 * AddFilters is part of the behaviour, not a matter of style.
 */
#include "filters/RegisterFilters.h"

#include "filters/DrawingCommands.h"
#include "filters/FiltersTexts.h"
#include "filters/NullFilter.h"
#include "filters/RawFetchFilter.h"
#include "filters/annotation/AnnotationFilter.h"
#include "filters/annotation/CADFindings.h"
#include "filters/annotation/GridFilter.h"
#include "filters/annotation/ReferenceMark.h"
#include "filters/curves/LutContainer.h"
#include "filters/enhancement/ContextVisionFilter.h"
#include "filters/enhancement/HighPassFilter.h"
#include "filters/enhancement/NoiseReductionFilter.h"
#include "filters/framework/FilterList.h"
#include "filters/interaction/FilterAdapter.h"
#include "filters/macros/FilterMakroFilter.h"
#include "filters/macros/FilterMakrosModule.h"
#include "filters/measurements/MeasurementCommands.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/Shutter.h"
#include "filters/overlay/OverlayFilter.h"
#include "filters/scout/ScoutFilter.h"
#include "filters/scout/ScoutService.h"
#include "filters/transform/OrientationCommands.h"
#include "filters/transform/TransformTool.h"
#include "filters/transform/TransformationFilter.h"
#include "filters/transform/ZoomCommands.h"
#include "filters/windowlevel/WindowLevelCommands.h"
#include "filters/windowlevel/WindowLevelFilter.h"
#include "filters/windowlevel/WindowLevelModule.h"
#include "filters/windowlevel/WindowLevelTool.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "platform/DataFolder.h"

#include <QCoreApplication>
#include <QFile>

namespace {

// The program starts with the curves as far as they could be read.
void RegisterCurves()
{
    const auto curves = std::make_shared<TLutContainer>();
    // The container is registered while still unread. When Load throws, the user gets a message,
    // and the service remains with whatever was read until then.
    TPluginServices::Instance().Register<ILUTContainer>(curves);
    try {
        curves->Load();
    } catch (const std::exception& error) {
        ShowMessage(QStringLiteral("Error while loading LUT Parameters: ") + QString::fromUtf8(error.what()),
            MessageKind::Error);
    }
}

void RegisterMakros()
{
    const auto makros = std::make_shared<TFilterMakroList>();
    TPluginServices::Instance().Register(makros);
    const QString file = DataPath(kFilterMacroIni);
    try {
        // Without the file the list stays as constructed and nothing is reported. A file that
        // fails to load is only logged, and start-up goes on.
        if (QFile::exists(file))
            makros->LoadFromFile(file);
    } catch (const std::exception& error) {
        LogError(QStringLiteral("FilterMakroModule: "),
            QStringLiteral("Error while loading FilterMakroData. ") + QString::fromUtf8(error.what()));
    }
}

// A filter that the user works with in a panel brings it along.
void Add(const std::shared_ptr<IFilter>& filter, std::vector<Panel> panel = {})
{
    // The type is given explicitly so that each filter is registered as IFilter. Deduced from a
    // concrete pointer, it could be registered under its own class instead.
    TPluginServices::Instance().Register<IFilter>(filter);
    GetPluginManager()->AddPanels(std::move(panel));
}

// The filters of one stage run in this order, and those that draw last get the mouse first. The panels lie
// behind each other in this order.
void AddFilters()
{
    // Moving a line here can change three things at once: the order of drawing, who gets the mouse
    // first, and the order of panels. As it stands, the window level panel comes first, then the
    // macros, then the measurements.
    Add(std::make_shared<TRawFetchFilter>());
    Add(std::make_shared<TContextVisionFilter>(QCoreApplication::applicationDirPath()));
    Add(std::make_shared<THighPassFilter>());
    Add(std::make_shared<TNoiseReductionFilter>());
    Add(std::make_shared<TLTransformationFilter>());
    Add(std::make_shared<TWindowLevelFilter>(), {WindowLevelPanel()});
    Add(std::make_shared<TFilterMakroFilter>(), {FilterMakrosPanel()});
    Add(std::make_shared<TImgOverlayFilter>());
    Add(std::make_shared<TShutterFilter>());
    Add(std::make_shared<TMeasurementsFilter>(), {MeasurementsPanel()});
    // The service gets the same filter object that was registered, so both work on one state. A
    // second TScoutFilter made for the service would be separate from the one that draws.
    const auto scouts = std::make_shared<TScoutFilter>();
    Add(scouts);
    TPluginServices::Instance().Register(std::make_shared<TScoutService>(scouts));
    Add(std::make_shared<TGridFilter>());
    Add(std::make_shared<TAnnotationFilter>());
    Add(std::make_shared<TReferenceMarkFilter>());
    // Shares the Annotations category with TAnnotationFilter, which is added earlier, so findings
    // are drawn after the corner texts and can ask where those stand.
    const auto findings = std::make_shared<TCADFindingsFilter>();
    findings->SetEnabled(false); // until the user wants to see them
    Add(findings);
    Add(std::make_shared<TNULLFilter>());
}

// In the order in which the user sees them on the page of the mouse.
std::vector<MouseTool> MouseTools()
{
    return {
        {mousetool::Zoom, text::Zoom, std::make_shared<TTransformTool>(TTransformTool::Zoom)},
        {mousetool::Pan, text::Pan, std::make_shared<TTransformTool>(TTransformTool::Pan)},
        {mousetool::WindowLevel, text::WindowLevelTool, std::make_shared<TWindowLevelTool>()},
    };
}

}

void RegisterFilters()
{
    TPluginServices& services = TPluginServices::Instance();
    services.Register(std::make_shared<TFilterList>());
    AddFilters();
    RegisterCurves();
    RegisterMakros();

    services.Register(std::make_shared<TFilterAdapter>());
    const auto manager = GetPluginManager();
    manager->AddMouseTools(MouseTools());
    // The list holds the functions themselves, and each is called only when its turn comes. A
    // further one must have the same signature, no parameters and the same return type, or the
    // type of the list can't be deduced.
    for (const auto commands :
        {ZoomCommands, OrientationCommands, DrawingCommands, WindowLevelCommands, MeasurementCommands})
        manager->AddCommands(commands());
}
