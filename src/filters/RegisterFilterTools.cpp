/*
 * Registers the mouse adapter with its three tools, the curves and the macros as services, then
 * hands commands and panels to the plugin manager. Curves and macros are registered before they
 * are loaded, and their loading errors are caught here, so a damaged file doesn't stop the steps
 * that follow.
 */
#include "filters/RegisterFilterTools.h"

#include "filters/DrawingCommands.h"
#include "filters/curves/LutContainer.h"
#include "filters/interaction/FilterAdapter.h"
#include "filters/macros/FilterMakrosModule.h"
#include "filters/measurements/MeasurementCommands.h"
#include "filters/transform/OrientationCommands.h"
#include "filters/transform/TransformTool.h"
#include "filters/transform/ZoomCommands.h"
#include "filters/windowlevel/WindowLevelCommands.h"
#include "filters/windowlevel/WindowLevelModule.h"
#include "filters/windowlevel/WindowLevelTool.h"
#include "foundation/services/Log.h"
#include "foundation/services/Messages.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "platform/DataFolder.h"

#include <QFile>

namespace {

// The program starts with the curves as far as they could be read.
void RegisterCurves()
{
    const auto curves = std::make_shared<TLutContainer>();
    // Registered before Load, so ILUTContainer can be found even when reading throws halfway.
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
        // A missing file is no error: the list then stays as it was constructed. Only a file that
        // exists and can't be read is logged, without a message to the user.
        if (QFile::exists(file))
            makros->LoadFromFile(file);
    } catch (const std::exception& error) {
        LogError(QStringLiteral("FilterMakroModule: "),
            QStringLiteral("Error while loading FilterMakroData. ") + QString::fromUtf8(error.what()));
    }
}

}

void RegisterFilterTools()
{
    const auto adapter = std::make_shared<TFilterAdapter>();
    // Pan and zoom are the same class, told apart by the constructor's argument. The adapter gets
    // its tools before it is registered, so whoever finds the service finds it complete.
    adapter->AddTool(MouseTool::Pan, std::make_shared<TTransformTool>(TTransformTool::Pan));
    adapter->AddTool(MouseTool::Zoom, std::make_shared<TTransformTool>(TTransformTool::Zoom));
    adapter->AddTool(MouseTool::WindowLevel, std::make_shared<TWindowLevelTool>());
    TPluginServices::Instance().Register(adapter);

    RegisterCurves();
    RegisterMakros();
    const auto manager = GetPluginManager();
    manager->AddCommands(ZoomCommands());
    manager->AddCommands(OrientationCommands());
    manager->AddCommands(DrawingCommands());
    manager->AddCommands(WindowLevelCommands());
    manager->AddCommands(MeasurementCommands());
    manager->AddPanels({WindowLevelPanel(), FilterMakrosPanel(), MeasurementsPanel()});
}
