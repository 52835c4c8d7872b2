#include "viewer/exchange/ExchangeCommands.h"

#include "interfaces/Viewer.h"
#include "viewer/exchange/SavePicture.h"
#include "viewer/exchange/Stitching.h"

std::vector<Command> ExchangeCommands()
{
    return {
        {.guid = "{682E66E8-2A9D-4E44-B0BE-EB9C22745338}",
            .name = "actExportFocusImage",
            .category = "GUI",
            .caption = text::ExportTheActiveImage,
            .icon = "document-save-as",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { ExportPicture(c.view, c.window.GetWidget()); }},
        {.guid = "{FEBF19C5-C3B8-400D-A09B-56EAC56F06D0}",
            .name = "actStiching",
            .category = "Windows",
            .caption = text::Stitching,
            .icon = "format-join-node",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext&) { StitchImages(); }},
    };
}
