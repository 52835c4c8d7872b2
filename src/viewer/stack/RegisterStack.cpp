/*
 * Registers the prefetch service and the magnifier filter, binds mouse tools to buttons with
 * modifier keys, and hands commands, a mouse tool and the stack panel to the plugin manager. One
 * magnifier object goes to the services, the Ctrl binding and the command, so its active flag
 * holds for all three. The filter adapter and the plugin manager are looked up, not made, so both
 * must exist before RegisterStack runs.
 */
#include "viewer/stack/RegisterStack.h"

#include "filters/interaction/FilterAdapter.h"
#include "filters/transform/TransformTool.h"
#include "foundation/services/PluginServices.h"
#include "frame/actions/PluginManager.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/stack/Cursor3D.h"
#include "viewer/stack/Magnifier.h"
#include "viewer/stack/Prefetch.h"
#include "viewer/stack/StackPanel.h"
#include "viewer/stack/ValueRectangle.h"

namespace {

// Picking it a second time gives the buttons back to their own tools.
void PickMagnifier(const std::shared_ptr<TMagnifierFilter>& magnifier)
{
    const auto adapter = RequireService<TFilterAdapter>("FilterAdapter");
    // The magnifier's own flag serves as the state of the toggle, and the command's check mark
    // reads the same flag, so nothing can get out of step.
    adapter->SetFilter(magnifier->GetActive() ? nullptr : magnifier);
}

// The method is a template argument, so each command gets a plain function for its run field. With
// no area, or one of another class, the cast gives null and nothing happens.
template <void (TCine::*Action)()> void ControlCine(const CommandContext& context)
{
    if (auto* area = dynamic_cast<TSeriesArea*>(context.area))
        (area->GetCine().*Action)();
}

// For a cine that can play, exactly one of IsCine<false> and IsCine<true> holds, so Play and Stop
// exclude each other. If it cannot play, both are false.
template <bool IsPlaying> bool IsCine(const CommandContext& context)
{
    auto* area = dynamic_cast<TSeriesArea*>(context.area);
    return area && area->GetCine().CanPlay() && area->GetCine().IsPlaying() == IsPlaying;
}

std::vector<Command> StackCommands(const std::shared_ptr<TMagnifierFilter>& magnifier)
{
    return {
        {.guid = "{0C5B0DD3-97A5-4B8B-8D0E-6B7D54A1F0C1}",
            .name = "actPlay",
            .category = "Stack",
            .caption = text::Play,
            .icon = "media-playback-start",
            .needs = CommandNeeds::Series,
            .run = ControlCine<&TCine::StartCine>,
            .isPossible = IsCine<false>},
        {.guid = "{4E1A92C7-30E4-4B58-A7C9-1F8E2D6B9A52}",
            .name = "actStop",
            .category = "Stack",
            .caption = text::Stop,
            .icon = "media-playback-stop",
            .needs = CommandNeeds::Series,
            .run = ControlCine<&TCine::StopCine>,
            .isPossible = IsCine<true>},
        {.guid = "{B7F4C1D8-5E2A-4A93-9C06-8D3E7F1B2A64}",
            .name = "actMagnifier",
            .category = "Zoom",
            .caption = text::MagnifierCommand,
            .hint = text::MagnifierHint,
            .icon = "edit-find",
            .needs = CommandNeeds::Image,
            .run = [magnifier](const CommandContext&) { PickMagnifier(magnifier); },
            .isChecked = [magnifier](const CommandContext&) { return magnifier->GetActive(); }},
    };
}

}

void RegisterStack()
{
    TPluginServices& services = TPluginServices::Instance();
    services.Register(std::make_shared<TPrefetch>());
    const auto magnifier = std::make_shared<TMagnifierFilter>();
    services.Register<IFilter>(magnifier);

    const auto adapter = RequireService<TFilterAdapter>("FilterAdapter");
    const auto zoom = std::make_shared<TTransformTool>(TTransformTool::Zoom);
    const auto pan = std::make_shared<TTransformTool>(TTransformTool::Pan);
    // The cursor and the Shift binding below work with the same zoom object.
    const auto cursor = std::make_shared<TCursor3D>(zoom);
    adapter->Bind(
        std::make_shared<TShiftedRightButton>(cursor, zoom, pan), Qt::RightButton, Qt::ShiftModifier);
    adapter->Bind(magnifier, Qt::RightButton, Qt::ControlModifier);
    adapter->Bind(std::make_shared<TValueRectangle>(), Qt::LeftButton, Qt::AltModifier);

    const auto manager = GetPluginManager();
    manager->AddMouseTools({{mousetool::Cursor3D, text::Cursor3D, cursor, false}});
    manager->AddCommands(StackCommands(magnifier));
    manager->AddPanels({StackPanel()});
}
