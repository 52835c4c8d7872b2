/*
 * Offers the commands for hanging protocols: two open or use the manager form, two step through
 * the layouts of the current protocol. The stepping ones share one template that calls the layout
 * manager of the window and reports the result in its status text.
 */
#include "viewer/protocols/ProtocolCommands.h"

#include "foundation/texts/Texts.h"
#include "frame/config/viewer/ViewerInternalConfig.h"
#include "interfaces/Viewer.h"
#include "viewer/ViewerTexts.h"
#include "viewer/protocols/HPManagerForm.h"
#include "viewer/protocols/LayoutManager.h"

namespace {

bool AreProtocolsUsed(const CommandContext&)
{
    return ViewerInternalConfig().UseHangingProtocolManager;
}

// The method is a template argument, so each instance is a plain function that fits the run field
// of a command.
template <bool (TLayoutManager::*step)()> void Step(const CommandContext& context)
{
    TLayoutManager& manager = TLayoutManager::Of(context.window);
    const bool isDone = (manager.*step)();
    // The step has to come first: only its success ensures a current layout, whose name is read
    // without a check for null.
    context.window.ShowStatusText(isDone ? manager.GetCurrentLayout()->name : Text(text::NoProtocolFits));
}

}

std::vector<Command> ProtocolCommands()
{
    // Only the stepping commands ask AreProtocolsUsed. The form and the capture of a layout stay
    // possible while protocols are switched off.
    return {
        {.guid = "{83C9DFF9-8469-4A1C-AA1F-E9B99151051F}",
            .name = "actShowHPManagerForm",
            .category = "GUI",
            .caption = text::HangingProtocolManager,
            .icon = "view-media-config",
            .run = [](const CommandContext& c) { THPManagerForm::ShowFor(c.window); }},
        {.guid = "{39EC6C82-B0AB-4516-A687-AB9BBF9F0C4C}",
            .name = "actEasyCaptureHPLayout",
            .category = "GUI",
            .caption = text::KeepThisLayout,
            .icon = "view-group",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { THPManagerForm::QuickCapture(c.window); }},
        {.guid = "{47BB6AA9-2716-4407-8DA1-542055C5910F}",
            .name = "cmdPreviousHPLayout",
            .category = "GUI",
            .caption = text::PreviousLayout,
            .icon = "go-first-view",
            .needs = CommandNeeds::Image,
            .run = Step<&TLayoutManager::ApplyPreviousLayout>,
            .isPossible = AreProtocolsUsed},
        {.guid = "{609E5CEA-D802-4345-B69C-1D24A8D5537D}",
            .name = "cmdNextHPLayout",
            .category = "GUI",
            .caption = text::NextLayout,
            .icon = "go-last-view",
            .needs = CommandNeeds::Image,
            .run = Step<&TLayoutManager::ApplyNextLayout>,
            .isPossible = AreProtocolsUsed},
    };
}
