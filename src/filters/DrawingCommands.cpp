/*
 * Builds the commands that switch what is drawn on images: scout lines, annotations, measurements,
 * overlays and the grid. SwitchOf and ScoutMode complete a half-filled description with a category
 * and functions. When a filter isn't found, its command is returned without functions, so the
 * filters must be registered before DrawingCommands is called. The commands hold no state of their
 * own; the check marks are read from the filters, the settings or the view.
 */
#include "filters/DrawingCommands.h"

#include "filters/FiltersTexts.h"
#include "frame/actions/ConfigSwitch.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"

namespace {

Command SwitchOf(std::string_view filterID, Command command)
{
    // Held weakly, so that the commands don't keep the filter alive.
    const std::weak_ptr<IFilter> filter = FindFilter(filterID);
    command.category = "GUI";
    if (filter.expired())
        return command;
    // Locks the filter anew at each run, so the command does nothing once the filter is gone.
    command.run = [filter](const CommandContext&) {
        if (const auto drawing = filter.lock())
            drawing->SetEnabled(!drawing->GetEnabled());
    };
    command.isChecked = [filter](const CommandContext&) {
        // A filter that is gone counts as switched off.
        const auto drawing = filter.lock();
        return drawing && drawing->GetEnabled();
    };
    return command;
}

// The modes work like radio buttons: running one stores its mode, and the comparison in isChecked
// turns false for the others. Running the chosen one again doesn't switch it off.
Command ScoutMode(ScoutLines mode, Command command)
{
    command.category = "GUI";
    if (!FindFilter(filterid::ScoutLines))
        return command;
    command.run = [mode](const CommandContext&) { ScoutConfig().ScoutMode = mode; };
    command.isChecked = [mode](const CommandContext&) { return ScoutConfig().ScoutMode == mode; };
    return command;
}

Command OnlySlicesOfActiveSeries()
{
    // The category is given here because this command passes through neither SwitchOf nor
    // ScoutMode.
    const Command command{.guid = "{B0939D60-8390-4E10-9574-6BF0E1FB82C9}",
        .name = "actScoutOnlySlicesOfFocusedSerie",
        .category = "GUI",
        .caption = text::ActiveSeriesSlicesOnly,
        .icon = "view-filter"};
    // The setting is a plain switch, so ConfigSwitch completes the command. Without the filter it
    // stays in the list with the same guid and name.
    return FindFilter(filterid::ScoutLines)
        ? ConfigSwitch(ScoutConfig(), ScoutConfig().OnlySlicesOfFocusedSerie, command)
        : command;
}

}

std::vector<Command> DrawingCommands()
{
    // MakeCommandButton finds a command by its name and then the action by its guid, so both must
    // stay unique, and renaming a command takes the button from a panel that asks for the old
    // name.
    return {
        SwitchOf(filterid::ScoutLines,
            {.guid = "{9C8910B4-A0C6-44D6-8CBE-B5A62B43D646}",
                .name = "actScoutsEnabled",
                .caption = text::ScoutLinesCommand,
                .icon = "distribute-vertical"}),
        SwitchOf(filterid::Annotation,
            {.guid = "{92CBEDE6-2066-4FFB-9A68-4F4B0F963A4A}",
                .name = "actAnnotationsEnabled",
                .caption = text::AnnotationsCommand,
                .icon = "text-field",
                .keys = "T"}),
        SwitchOf(filterid::Measurements,
            {.guid = "{77B510C6-3690-4A77-8C32-3D44E92C5F24}",
                .name = "actMeasurementsEnabled",
                .caption = text::MeasurementsAndAnnotations,
                .icon = "measure"}),
        SwitchOf(filterid::ImageOverlay,
            {.guid = "{6B8B8AA1-7581-4ECA-9E21-6237292EDC9E}",
                .name = "actOverlaysEnabled",
                .caption = text::Overlays,
                .icon = "view-presentation"}),
        ScoutMode(ScoutLines::InAllSeries,
            {.guid = "{7C81C622-E626-44CA-82B2-C6E64F9FDC3C}",
                .name = "actScoutModeAll",
                .caption = text::ScoutLinesInAllSeries,
                .icon = "format-justify-fill"}),
        ScoutMode(ScoutLines::InFirstSeries,
            {.guid = "{02306FB9-78DA-4EA9-A277-A697FDDA5919}",
                .name = "actScoutModeFirst",
                .caption = text::ScoutLinesInFirstSeries,
                .icon = "format-line-spacing-triple"}),
        ScoutMode(ScoutLines::None,
            {.guid = "{35205FE9-56F1-4051-B262-CE8F0DBC1DFD}",
                .name = "actScoutModeNone",
                .caption = text::NoScoutLines,
                .icon = "edit-none"}),
        OnlySlicesOfActiveSeries(),
        {.guid = "{1FCC992F-8976-4CEE-BB16-4B976DE3DC01}",
            .name = "actToggleMeasurementGrid",
            .category = "GUI",
            .caption = text::GridCommand,
            .icon = "view-grid",
            .needs = CommandNeeds::Image,
            .run =
                [](const CommandContext& c) {
                    // The grid is looked up in the view of the context at each run, not bound
                    // beforehand like the filters above. The view is used untested here, which
                    // relies on the command needing an image.
                    if (const auto grid = c.view->FindFilterSetting(filterid::Grid))
                        grid->SetActive(!grid->GetActive());
                },
            .isChecked =
                [](const CommandContext& c) {
                    // The state may be asked for without a view, and then the grid counts as
                    // inactive.
                    const auto grid = c.view ? c.view->FindFilterSetting(filterid::Grid) : nullptr;
                    return grid && grid->GetActive();
                }},
    };
}
