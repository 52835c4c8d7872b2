#include "filters/RegisterFilters.h"

#include "filters/interaction/FilterAdapter.h"
#include "filters/transform/TransformTool.h"
#include "filters/transform/ZoomCommands.h"
#include "filters/windowlevel/WindowLevelModule.h"
#include "filters/windowlevel/WindowLevelTool.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"

void RegisterFilterTools()
{
    const auto adapter = std::make_shared<TFilterAdapter>();
    const auto zoom = std::make_shared<TTransformTool>(TTransformTool::Zoom);
    adapter->AddTool(MouseTool::Pan, std::make_shared<TTransformTool>(TTransformTool::Pan));
    adapter->AddTool(MouseTool::Zoom, zoom);
    adapter->AddTool(MouseTool::Cursor3D, zoom); // over images that have no such cursor
    adapter->AddTool(MouseTool::WindowLevel, std::make_shared<TWindowLevelTool>());
    TPluginServices::Instance().Register(adapter);

    const auto manager = GetPluginManager();
    manager->AddCommands(ZoomCommands());
    manager->AddPanels({WindowLevelPanel()});
}
