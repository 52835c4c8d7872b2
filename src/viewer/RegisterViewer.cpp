/*
 * Makes the parts of the viewer known to the program: filters and services go to TPluginServices,
 * panels and commands to the plugin manager. The cross on planes has a step of its own, as its
 * place among the filters matters.
 */
#include "viewer/RegisterViewer.h"

#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "viewer/cad/CyclopusForm.h"
#include "viewer/cutter/CutterTool.h"
#include "viewer/exchange/ExchangeCommands.h"
#include "viewer/exchange/Stitching.h"
#include "viewer/index/PicIndexForm.h"
#include "viewer/mammo/MammaMRReport.h"
#include "viewer/mammo/MammoCommands.h"
#include "viewer/mpr/MPRCommands.h"
#include "viewer/mpr/MPROverlayFilter.h"
#include "viewer/protocols/ProtocolCommands.h"
#include "viewer/stack/RegisterStack.h"
#include "viewer/window/LayoutCommands.h"
#include "viewer/window/SeriesCommands.h"
#include "viewer/window/WindowCommands.h"

void RegisterPlanes()
{
    TPluginServices::Instance().Register<IFilter>(std::make_shared<TMPROverlayFilter>());
}

void RegisterViewerCommands()
{
    RegisterPicIndex();
    RegisterStack();
    TPluginServices::Instance().Register(UnfinishedStitching());
    const auto manager = GetPluginManager();
    manager->AddPanels({CyclopusPanel()});
    // The entries are functions of one type, and each is called below to give its table. A further
    // group of commands needs only its function in this list.
    for (const auto table : {
             WindowCommands,
             SeriesCommands,
             LayoutCommands,
             ProtocolCommands,
             MammoCommands,
             MammaMRReportCommands,
             ExchangeCommands,
             CutterCommands,
             MPRCommands,
         })
        manager->AddCommands(table());
}
