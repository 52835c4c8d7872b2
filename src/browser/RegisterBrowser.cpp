#include "browser/RegisterBrowser.h"

#include "browser/import/DirImportForm.h"
#include "browser/query/PatientLists.h"
#include "browser/stations/ServerListFormDB.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "interfaces/Viewer.h"

void RegisterBrowser()
{
    const auto lists = std::make_shared<TPatientLists>();
    TPluginServices::Instance().Register<IPatientLists>(lists);
    GetPluginManager()->AddCommands({
        {.guid = "{515E976E-5226-4E29-82A8-512685364918}",
            .name = "actShowQueryDialog",
            .category = "Windows",
            .caption = 1304,
            .icon = "view-list-tree",
            .run = [lists](const CommandContext& c) { lists->Toggle(c.window); }},
        {.guid = "{31F35347-59D5-4AB3-857D-D3A1AC07BEB9}",
            .name = "actShowStationList",
            .category = "Windows",
            .caption = 10441,
            .hint = 50310,
            .icon = "network-server",
            .run = [](const CommandContext& c) { ShowStationList(c.window.GetWidget()); }},
        {.guid = "{62AC4263-41B8-48F9-B2AC-4F736C28A2B1}",
            .name = "actImportDirectory",
            .category = "ImportExport",
            .caption = 10508,
            .icon = "document-import",
            .run = [](const CommandContext& c) { ShowDirImport(c.window.GetWidget()); }},
    });
}
