/*
 * Offers a single command, which needs an image and starts the stitching; what to stitch is found
 * there and not taken from the context.
 */
#include "viewer/exchange/ExchangeCommands.h"

#include "viewer/ViewerTexts.h"
#include "viewer/exchange/Stitching.h"

std::vector<Command> ExchangeCommands()
{
    return {
        {.guid = "{FEBF19C5-C3B8-400D-A09B-56EAC56F06D0}",
            .name = "actStiching",
            .category = "Windows",
            .caption = text::Stitching,
            .icon = "format-join-node",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext&) { StitchImages(); }},
    };
}
