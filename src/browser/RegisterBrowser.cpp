#include "browser/RegisterBrowser.h"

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
    });
}
