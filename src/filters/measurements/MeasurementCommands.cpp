#include "filters/measurements/MeasurementCommands.h"

#include "filters/interaction/FilterAdapter.h"
#include "filters/measurements/FindingForm.h"
#include "filters/measurements/MeasurementsFilter.h"
#include "filters/measurements/MeasurementsPanel.h"
#include "filters/measurements/Shutter.h"
#include "frame/services/ServiceAccessors.h"

namespace {

// Places a graphic of the kind; null selects what is there.
Command ToolOf(const char* className, Command command, const QStringList& details = {})
{
    const GraphicKind* kind = FindGraphicKind(QLatin1String(className));
    command.category = "Measurements";
    command.needs = CommandNeeds::Image;
    command.run = [=](const CommandContext&) { PickMeasuringTool(kind, details); };
    command.isChecked = [kind](const CommandContext&) { return HasMeasuringTool(kind); };
    return command;
}

Command FindingTool()
{
    Command command = ToolOf("TKVUCyclopusCircle",
        {.guid = "{7DB69AA0-392D-4887-9FE9-A420519D35D4}",
            .name = "actCyclopusCircle",
            .caption = text::FindingOnAMammogram,
            .icon = "draw-ellipse"});
    command.run = [](const CommandContext& context) {
        QWidget* const window = context.window.GetWidget();
        const auto classify = [window](const std::shared_ptr<IViewItem>& view, Graphic circle) {
            const auto finding = AskFinding(window);
            if (!finding)
                return;
            circle.details = *finding;
            AddGraphic(*view, circle);
        };
        PickMeasuringTool(FindGraphicKind(QStringLiteral("TKVUCyclopusCircle")), {}, classify);
    };
    return command;
}

}

void PickMeasuringTool(
    const GraphicKind* kind, const QStringList& details, TMeasurementTool::Receiver receiver)
{
    const auto filter = GetMeasurementsFilter();
    filter->SetEnabled(true); // the user wants to see what he draws
    RequireService<TFilterAdapter>("FilterAdapter")->SetFilter(filter);
    filter->Take(kind, details, std::move(receiver));
}

bool HasMeasuringTool(const GraphicKind* kind)
{
    const auto filter = FindFilter<TMeasurementsFilter>();
    return filter && filter->GetActive() && filter->GetKind() == kind;
}

std::vector<Command> MeasurementCommands()
{
    return {
        ToolOf("",
            {.guid = "{9F629475-0D1B-4F09-B154-B4075AEB5F2A}",
                .name = "actPointer",
                .caption = text::Select,
                .icon = "edit-select"}),
        ToolOf("TKVUDistance",
            {.guid = "{27684C56-BEB2-4FA8-843D-CDC1C98543F0}",
                .name = "actDistance",
                .caption = text::Distance,
                .icon = "measure"}),
        ToolOf("TKVUAngle",
            {.guid = "{F9BB4D11-94E5-46ED-863A-DC1510A89C9B}",
                .name = "actAngle",
                .caption = text::Angle,
                .icon = "snap-angle"}),
        ToolOf("TKVULabel",
            {.guid = "{D12AF040-4410-4864-B943-ACF545C44F1E}",
                .name = "actTextLabel",
                .caption = text::Text,
                .icon = "draw-text"}),
        ToolOf("TKVUArea",
            {.guid = "{BE0B1FE2-424C-4FBA-A442-22E975ED7F6C}",
                .name = "actArea",
                .caption = text::AreaMeasurement,
                .icon = "draw-polygon"}),
        ToolOf("TKVUDensityCircle",
            {.guid = "{5E5C9BDD-6228-41D9-A55D-93192186C8B6}",
                .name = "actDensityCircle",
                .caption = text::DensityInACircle,
                .icon = "draw-circle"}),
        ToolOf("TKVUAngle4",
            {.guid = "{5C15DD13-3CF1-4D82-9CB6-523AF538DA52}",
                .name = "actAngle4",
                .caption = text::AngleBetweenTwoLines,
                .icon = "snap-intersection"}),
        ToolOf("TKVUPolylineLength",
            {.guid = "{411B2B1E-F3FA-49D3-9F7D-8AEE1AF2DDC1}",
                .name = "actPolyline",
                .caption = text::LengthAlongALine,
                .icon = "draw-polyline"}),
        ToolOf("TKVULine",
            {.guid = "{D0D0EF11-8BA5-499B-BD83-BECA3F0222FB}",
                .name = "actLine",
                .caption = text::Line,
                .icon = "draw-line"}),
        ToolOf("TKVUArrow",
            {.guid = "{908C7E72-16B5-4F37-BEE1-4C1C33612186}",
                .name = "actArrow",
                .caption = text::ArrowWithText,
                .icon = "callout-shape"}),
        ToolOf("TKVUArrowNoLabel",
            {.guid = "{F3D71F4A-DFAA-4AE1-9D85-A84933621B99}",
                .name = "actArrowNoLabel",
                .caption = text::Arrow,
                .icon = "draw-arrow"},
            {QStringLiteral("ShowLabel=0")}),
        ToolOf("TKVUPalmarAngle",
            {.guid = "{24BE43C3-7C65-448F-8CBD-D1E869D255FB}",
                .name = "actZehenwinkel",
                .caption = text::PalmarAngle,
                .icon = "snap-nodes-rotation-center"}),
        ToolOf("TKVUNorbergAngle",
            {.guid = "{95C48E57-71AB-4B91-8E7C-1CB19FB1FB9B}",
                .name = "actNorbergAngle",
                .caption = text::NorbergAngle,
                .icon = "snap-extension"}),
        FindingTool(),
        {.guid = "{711676BC-674E-48C6-8BDF-978D0D8C4D3D}",
            .name = "actRetangleShutter",
            .category = "Shutter",
            .caption = text::Shutter,
            .icon = "transform-crop",
            .needs = CommandNeeds::Image,
            .run =
                [](const CommandContext& c) {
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
}
