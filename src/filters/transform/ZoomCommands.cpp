#include "filters/transform/ZoomCommands.h"

#include "filters/transform/TransformationFilter.h"
#include "foundation/texts/Texts.h"
#include "interfaces/Viewer.h"

namespace {

// A true size that isn't one would be measured on the glass.
void ShowTrueSize(const CommandContext& context)
{
    if (!GetLTransformFilter()->ZoomToRealSize(*context.view))
        context.window.ShowStatusText(Translated(QStringLiteral("#50453")));
}

}

std::vector<Command> ZoomCommands()
{
    return {
        {.guid = "{7D4FFB8C-2E3B-4101-B778-98C18E27EBE1}",
            .name = "actUnzoom",
            .category = "Zoom",
            .caption = 7360,
            .hint = 7361,
            .icon = "zoom-fit-best",
            .keys = "U",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { GetLTransformFilter()->ResetTransform(*c.view); }},
        {.guid = "{55841A01-7A92-40A0-A1F8-DE9CA0F2F347}",
            .name = "act1To1",
            .category = "Zoom",
            .caption = 7355,
            .hint = 7356,
            .icon = "zoom-original",
            .keys = "Z",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { GetLTransformFilter()->ZoomToFit(*c.view); }},
        {.guid = "{17939F93-A2D7-4E0D-934D-DB685168FB7A}",
            .name = "actZoomin",
            .category = "Zoom",
            .caption = 13616,
            .icon = "zoom-in",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { GetLTransformFilter()->ZoomIn(*c.view); }},
        {.guid = "{3DB90CA1-8094-4226-8A62-2D79D5ECEC44}",
            .name = "actZoomOut",
            .category = "Zoom",
            .caption = 13618,
            .icon = "zoom-out",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { GetLTransformFilter()->ZoomOut(*c.view); }},
        {.guid = "{8A611DEE-4393-4642-AC9A-047508843CF3}",
            .name = "actTrueSize",
            .category = "Zoom",
            .caption = 50454,
            .hint = 50455,
            .icon = "zoom-select",
            .needs = CommandNeeds::Image,
            .run = ShowTrueSize},
    };
}
