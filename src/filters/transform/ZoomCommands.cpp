/*
 * Describes the zoom actions as data: texts, icons, keys and a function to run. Nothing is zoomed
 * here; each function hands the view of its context to the transform filter, which it fetches anew
 * on every run. All entries ask for an image, and their functions rely on that, because they
 * dereference the view unchecked.
 */
#include "filters/transform/ZoomCommands.h"

#include "filters/FiltersTexts.h"
#include "filters/transform/TransformationFilter.h"
#include "foundation/texts/Texts.h"
#include "interfaces/Viewer.h"

namespace {

// A true size that isn't one would be measured on the glass.
void ShowTrueSize(const CommandContext& context)
{
    // The result decides whether the user is told: on false the status bar says that the true size
    // is unknown, on true nothing is shown.
    if (!GetLTransformFilter()->ZoomToRealSize(*context.view))
        context.window.ShowStatusText(Text(text::TrueSizeUnknown));
}

}

std::vector<Command> ZoomCommands()
{
    // Fields left out keep the defaults of Command. Zooming in and out, for example, have neither
    // a hint nor keys here.
    return {
        {.guid = "{7D4FFB8C-2E3B-4101-B778-98C18E27EBE1}",
            .name = "actUnzoom",
            .category = "Zoom",
            .caption = text::Fit,
            .hint = text::ShowTheWholeImage,
            .icon = "zoom-fit-best",
            .keys = "U",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { GetLTransformFilter()->ResetTransform(*c.view); }},
        {.guid = "{55841A01-7A92-40A0-A1F8-DE9CA0F2F347}",
            .name = "act1To1",
            .category = "Zoom",
            .caption = text::OneToOne,
            .hint = text::OneToOneHint,
            .icon = "zoom-original",
            .keys = "Z",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { GetLTransformFilter()->ZoomToFit(*c.view); }},
        {.guid = "{17939F93-A2D7-4E0D-934D-DB685168FB7A}",
            .name = "actZoomin",
            .category = "Zoom",
            .caption = text::ZoomIn,
            .icon = "zoom-in",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { GetLTransformFilter()->ZoomIn(*c.view); }},
        {.guid = "{3DB90CA1-8094-4226-8A62-2D79D5ECEC44}",
            .name = "actZoomOut",
            .category = "Zoom",
            .caption = text::ZoomOut,
            .icon = "zoom-out",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { GetLTransformFilter()->ZoomOut(*c.view); }},
        {.guid = "{8A611DEE-4393-4642-AC9A-047508843CF3}",
            .name = "actTrueSize",
            .category = "Zoom",
            .caption = text::TrueSize,
            .hint = text::TrueSizeHint,
            .icon = "zoom-select",
            .needs = CommandNeeds::Image,
            .run = ShowTrueSize},
    };
}
