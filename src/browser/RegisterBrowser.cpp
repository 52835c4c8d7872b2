#include "browser/RegisterBrowser.h"

#include "browser/import/DirImportForm.h"
#include "browser/stations/ServerListFormDB.h"
#include "frame/actions/PluginManager.h"
#include "interfaces/Viewer.h"

void RegisterBrowser()
{
    GetPluginManager()->AddCommands({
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
