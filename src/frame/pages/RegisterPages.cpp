/*
 * Adds this room's configuration pages at start-up, and then the commands that open them. Both
 * commands run the same function, which names no page, so the window opens with its first one. It
 * gets the window of the command's context as parent.
 */
#include "frame/pages/RegisterPages.h"

#include "frame/FrameTexts.h"
#include "frame/actions/PluginManager.h"
#include "interfaces/Viewer.h"

namespace {

void ShowConfiguration(const CommandContext& context)
{
    ShowPage({}, context.window.GetWidget());
}

}

void RegisterPages()
{
    AddPages(ViewerPages());
    AddPages(ExchangePages());
    AddPages(FolderPages());
    AddPages({HangingProtocolPage(), MailPage()});
    GetPluginManager()->AddCommands(ConfigurationCommands());
}

std::vector<Command> ConfigurationCommands()
{
    return {
        {.guid = "{723A2A1E-F733-4DBD-B00B-B11EFDC65BAA}",
            .name = "actSetup",
            .category = "GUI",
            .caption = text::ConfigurationCommand,
            .icon = "configure",
            .run = ShowConfiguration},
        {.guid = "{0B5C4E51-6D0F-4B5E-9B0A-7B0C5C0E7D32}",
            .name = "actShowConfigForm",
            .category = "GUI",
            .caption = text::SettingsCommand,
            .icon = "configure",
            .run = ShowConfiguration},
    };
}
