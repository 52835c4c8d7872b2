#include "filters/measurements/MeasurementCommands.h"

#include "filters/interaction/FilterAdapter.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/MeasurementsPanel.h"
#include "frame/services/ServiceAccessors.h"

namespace {

void PickTool(const GraphicKind* kind)
{
    const auto filter = GetMeasurementsFilter();
    filter->SetEnabled(true); // the user wants to see what he draws
    RequireService<TFilterAdapter>("FilterAdapter")->SetFilter(filter);
    filter->Take(kind);
}

bool HasTool(const GraphicKind* kind)
{
    const auto filter = FindFilter<TMeasurementsFilter>();
    return filter && filter->GetActive() && filter->GetKind() == kind;
}

// Places a graphic of the kind; null selects what is there.
Command ToolOf(const char* className, Command command)
{
    const GraphicKind* kind = FindGraphicKind(QLatin1String(className));
    command.category = "Measurements";
    command.needs = CommandNeeds::Image;
    command.run = [kind](const CommandContext&) { PickTool(kind); };
    command.isChecked = [kind](const CommandContext&) { return HasTool(kind); };
    return command;
}

}

std::vector<Command> MeasurementCommands()
{
    return {
        ToolOf("",
            {.guid = "{9F629475-0D1B-4F09-B154-B4075AEB5F2A}",
                .name = "actPointer",
                .caption = 1085,
                .icon = "edit-select"}),
        ToolOf("TKVUDistance",
            {.guid = "{27684C56-BEB2-4FA8-843D-CDC1C98543F0}",
                .name = "actDistance",
                .caption = 1212,
                .icon = "measure"}),
        ToolOf("TKVUAngle",
            {.guid = "{F9BB4D11-94E5-46ED-863A-DC1510A89C9B}",
                .name = "actAngle",
                .caption = 1210,
                .icon = "snap-angle"}),
        ToolOf("TKVULabel",
            {.guid = "{D12AF040-4410-4864-B943-ACF545C44F1E}",
                .name = "actTextLabel",
                .caption = 50800,
                .icon = "draw-text"}),
        {.guid = "{13801C26-26ED-44C5-AE98-07BC52759765}",
            .name = "actDeleteSelected",
            .category = "Measurements",
            .caption = 7000,
            .hint = 7001,
            .icon = "edit-delete",
            .keys = "Del",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { DeleteSelectedGraphic(*c.view); },
            .isPossible = [](const CommandContext& c) { return FindSelectedGraphic(*c.view).has_value(); }},
        {.guid = "{9AA87D7A-F82F-4CD5-9E8D-F242D4A963F1}",
            .name = "actDeleteAll",
            .category = "Measurements",
            .caption = 7005,
            .hint = 7006,
            .icon = "edit-clear-all",
            .needs = CommandNeeds::Image,
            .run = [](const CommandContext& c) { DeleteAllGraphics(*c.view); },
            .isPossible = [](const CommandContext& c) { return HasGraphics(*c.view); }},
    };
}
