/*
 * Builds the commands that put a measuring tool into the user's hand or delete what he has drawn.
 * Fixed commands come first, then one for each graphic kind whose tool has a guid. Running a tool
 * command ends in PickMeasuringTool, which hands the kind to the shared measurements filter;
 * HasMeasuringTool asks the same filter which button is to look pressed. A null kind stands for
 * the plain pointer.
 */
#include "filters/measurements/MeasurementCommands.h"

#include "filters/FiltersTexts.h"
#include "filters/interaction/FilterAdapter.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/Shutter.h"
#include "frame/services/ServiceAccessors.h"

namespace {

// The command keeps a reference to the kind, so the kind must outlive it. The group of the tool is
// used as an index and must lie within kCategories.
Command MakeCommand(const GraphicKind& kind)
{
    static constexpr const char* kCategories[] = {"Measurements", "DrawingTools", "SpecialMeasurements"};
    const GraphicTool& tool = kind.tool;
    const QStringList details = tool.detail ? QStringList(QLatin1String(tool.detail)) : QStringList();
    const auto pick = [=, &kind](const CommandContext& context) {
        // Without a question the details are known now and the filter adds the graphic by itself.
        // Otherwise the graphic is drawn first, the receiver asks afterwards, and no answer means
        // that nothing is added.
        if (!tool.ask)
            return PickMeasuringTool(&kind, details);
        QWidget* const window = context.window.GetWidget();
        PickMeasuringTool(&kind, {}, [=](const std::shared_ptr<IViewItem>& view, Graphic graphic) {
            const auto answer = tool.ask(window);
            if (!answer)
                return;
            graphic.details = *answer;
            AddGraphic(*view, graphic);
        });
    };
    return {.guid = tool.guid,
        .name = tool.name,
        .category = kCategories[int(tool.group)],
        .caption = tool.caption,
        .hint = kind.calibrates ? text::CalibratingHint : text::None,
        .icon = tool.icon,
        .needs = CommandNeeds::Image,
        .run = pick,
        .isChecked = [&kind](const CommandContext&) { return HasMeasuringTool(&kind); }};
}

}

void PickMeasuringTool(
    const GraphicKind* kind, const QStringList& details, TMeasurementTool::Receiver receiver)
{
    // The filter is enabled and set at the adapter before it takes the kind, so it is already the
    // current one when Take refreshes the buttons.
    const auto filter = GetMeasurementsFilter();
    filter->SetEnabled(true); // the user wants to see what he draws
    RequireService<TFilterAdapter>("FilterAdapter")->SetFilter(filter);
    filter->Take(kind, details, std::move(receiver));
}

bool HasMeasuringTool(const GraphicKind* kind)
{
    // Only looks for a filter and is false without one, also for the null kind. The kinds are
    // compared by address.
    const auto filter = FindFilter<TMeasurementsFilter>();
    return filter && filter->GetActive() && filter->GetKind() == kind;
}

std::vector<Command> MeasurementCommands()
{
    std::vector<Command> commands = {
        {.guid = "{9F629475-0D1B-4F09-B154-B4075AEB5F2A}",
            .name = "actPointer",
            .category = "Measurements",
            .caption = text::Select,
            .icon = "edit-select",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext&) { PickMeasuringTool(nullptr); },
            .isChecked = [](const CommandContext&) { return HasMeasuringTool(nullptr); }},
        {.guid = "{711676BC-674E-48C6-8BDF-978D0D8C4D3D}",
            .name = "actRetangleShutter",
            .category = "Shutter",
            .caption = text::Shutter,
            .icon = "transform-crop",
            .needs = CommandNeeds::Image,
            .run =
                [](const CommandContext& c) {
                    // One button for both ways: with a shutter on the image it removes it, without
                    // one it lets the user draw one. The check below is therefore true while
                    // drawing and afterwards.
                    HasShutter(*c.view) ? RemoveShutters(*c.view) : PickMeasuringTool(ShutterKind());
                },
            .isChecked =
                [](const CommandContext& c) {
                    return HasMeasuringTool(ShutterKind()) || (c.view && HasShutter(*c.view));
                }},
        {.guid = "{13801C26-26ED-44C5-AE98-07BC52759765}",
            .name = "actDeleteSelected",
            .category = "Measurements",
            .caption = text::DeleteSelectedMeasurement,
            .hint = text::DeleteSelectedMeasurementHint,
            .icon = "edit-delete",
            .keys = "Del",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { DeleteSelectedGraphic(*c.view); },
            .isPossible = [](const CommandContext& c) { return FindSelectedGraphic(*c.view).has_value(); }},
        {.guid = "{9AA87D7A-F82F-4CD5-9E8D-F242D4A963F1}",
            .name = "actDeleteAll",
            .category = "Measurements",
            .caption = text::DeleteAllMeasurements,
            .hint = text::DeleteAllMeasurementsHint,
            .icon = "edit-clear-all",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { DeleteAllGraphics(*c.view); },
            .isPossible = [](const CommandContext& c) { return HasGraphics(*c.view); }},
    };
    // Kinds with an empty guid get no button; they can still be picked through PickMeasuringTool,
    // as the shutter is above.
    for (const GraphicKind& kind : GraphicKinds())
        if (!kind.tool.guid.empty())
            commands.push_back(MakeCommand(kind));
    return commands;
}
