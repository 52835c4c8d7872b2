/*
 * Builds the commands for the series in an area: paging to other series, splitting, selecting,
 * removing, sorting and the switches for scrolling together. SeriesCommands puts them in one list;
 * a function gets its CommandContext when it runs and goes from the area over the connection to
 * the series or its views, so nothing here remembers an area. SortCommand is the base of the sort
 * commands, and the two helpers after it add a check mark. The one state kept here is the limit
 * that AskForSplitLimit sets and SplitSeries uses.
 */
#include "viewer/window/SeriesCommands.h"

#include "data/container/PatientTree.h"
#include "data/container/SeriesConnection.h"
#include "data/container/SplitByTime.h"
#include "foundation/texts/Texts.h"
#include "frame/actions/ConfigSwitch.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/ViewItem.h"
#include "viewer/ViewerTexts.h"
#include "viewer/grid/SeriesArea.h"

#include <QInputDialog>

namespace {

// Null without an area or a connection, so callers must test it. The pointer doesn't keep the
// connection alive: use it within the same call.
TViewsList* ViewsOf(const CommandContext& context)
{
    const auto connection = context.area ? context.area->GetConnection() : nullptr;
    return connection ? &connection->GetViews() : nullptr;
}

// One image that can be viewed is enough. A series without any instances gives false and is passed
// over by ShowNeighbour.
bool HasSomethingToShow(const TSeries& series)
{
    return std::ranges::any_of(
        series.GetReadAccess(), [](const auto& instance) { return CanBeViewed(*instance->GetDataItem()); });
}

// The nearest series of the study that no area shows, forward or backward.
void ShowNeighbour(const CommandContext& context, int step)
{
    // Each link may be missing, for an empty area for example; then the key does nothing and no
    // text appears.
    const auto connection = context.area ? context.area->GetConnection() : nullptr;
    const auto shown = connection ? connection->GetSeries() : nullptr;
    const auto study = shown ? shown->GetStudy() : nullptr;
    if (!study)
        return;
    const auto list = study->GetReadAccess();
    // Starts beside the shown series and doesn't wrap round. With 5 series and the third shown,
    // step 1 tries indices 3 and 4, step -1 tries 1 and 0. The step must not be 0, or the loop
    // would stay on the same series.
    for (int i = study->IndexOf(shown.get()) + step; i >= 0 && i < list.Count(); i += step)
        if (!list[i]->GetConnection() && HasSomethingToShow(*list[i])) {
            const auto gui = GetGUIManager();
            // Noted before Connect, which can make another view port active; it is given back
            // below if it holds an image, so that the user stays in the same tile.
            IViewPort* const active = gui->GetActiveViewPort();
            list[i]->Connect(context.area);
            if (active && active->GetViewItem()) // else the first tile is active now
                gui->SetActiveViewPort(active);
            return;
        }
    context.window.ShowStatusText(Text(text::NoFurtherSeries));
}

// Pictures made from the images may stand in their place. Then nobody sees which ones are selected.
bool ShowsItsImages(const CommandContext& context)
{
    // A missing area or one of another type gives null here, and the command isn't possible then.
    const auto* area = dynamic_cast<const TSeriesArea*>(context.area);
    return area && !area->GetPictures();
}

// The selected images and the active one leave the area; they stay loaded.
void RemoveSelected(const CommandContext& context)
{
    const auto connection = context.area ? context.area->GetConnection() : nullptr;
    if (!connection)
        return;
    TViewsList& views = connection->GetViews();
    // Lives to the end of the function and so spans all removals.
    const ViewsUpdate update(views);
    for (const auto& view : views.GetReadAccess())
        if (view->GetSelected() || view->IsViewPortActive()) {
            views.RemoveView(*view);
            view->SaveState();
            view->InitDestroy();
        }
}

// Shared by all viewer windows and not stored: each start of the program begins with 10 again.
int splitLimit = 10; // seconds between the parts

void SplitSeries(const CommandContext& context)
{
    // The area must not be null here; the command is declared with CommandNeeds::Series.
    const auto connection = context.area->GetConnection();
    const auto series = connection ? connection->GetSeries() : nullptr;
    if (!series)
        return;
    // The empty area is looked up anew for each part, because the part before has taken the last
    // one.
    for (const auto& part : SplitByTime(*series, splitLimit))
        part->Connect(context.area->GetSeriesGrid()->GetFirstEmptySeriesArea());
}

void AskForSplitLimit(const CommandContext& context)
{
    // Cancelling returns the value passed in, so the limit stays. Nothing is split here; a new
    // limit counts from the next SplitSeries on.
    splitLimit = QInputDialog::getInt(context.window.GetWidget(), Text(text::SplitSeriesByTime),
        Text(text::SecondsBetweenParts), splitLimit, 1, 10'000);
}

// Sorting

Command SortCommand(Command command, ViewSortType type, std::optional<bool> descending = {})
{
    // Set for all sort commands, whatever the caller filled in.
    command.category = "GUI";
    command.needs = CommandNeeds::Series;
    command.run = [=](const CommandContext& c) {
        if (TViewsList* views = ViewsOf(c)) {
            const ViewsUpdate update(*views);
            views->SetSortType(type);
            // Without a direction the present one stays: actSort on a series that runs descending
            // gives image numbers descending.
            views->SetDescending(descending.value_or(views->GetDescending()));
            views->Sort();
        }
    };
    return command;
}

// Sorts by the type and keeps the direction. The mark is worked out from the views at each
// question, so it follows the area that is asked about.
Command SortTypeCommand(Command command, ViewSortType type)
{
    command = SortCommand(std::move(command), type);
    command.isChecked = [type](const CommandContext& c) {
        const TViewsList* views = ViewsOf(c);
        return views && views->GetSortType() == type;
    };
    return command;
}

// Choosing a direction also sorts by image number: a series shown as loaded loses that order. The
// mark looks at the direction alone, so it shows under either sort type.
Command SortDirectionCommand(Command command, bool descending)
{
    command = SortCommand(std::move(command), ViewSortType::ImageNumber, descending);
    command.isChecked = [descending](const CommandContext& c) {
        const TViewsList* views = ViewsOf(c);
        return views && views->GetDescending() == descending;
    };
    return command;
}

}

std::vector<Command> SeriesCommands()
{
    // Each switch at the end of the list is tied to one field of this object.
    TGUIGeneralConfig& gui = GUIConfig();
    // Functions that use c.area directly, as for selecting all or clearing, rely on the need for a
    // series declared beside them. Go by the fields, not by the names:
    // actSyncScrollIgnoreFrameOfRefUID switches SameFrameOfReferenceOnly, and its caption agrees
    // with the field.
    return {
        {.guid = "{D112E3D5-81A6-46BE-9C2D-42DDA82C7921}",
            .name = "actNextSerie",
            .category = "Serieshandling",
            .caption = text::NextSeries,
            .icon = "go-next-view",
            .keys = "PgDown",
            .needs = CommandNeeds::Series,
            .run = [](const CommandContext& c) { ShowNeighbour(c, 1); }},
        {.guid = "{8E4EB748-923C-4A31-ABAA-1BC2ED88C280}",
            .name = "actPreviousSerie",
            .category = "Serieshandling",
            .caption = text::PreviousSeries,
            .icon = "go-previous-view",
            .keys = "PgUp",
            .needs = CommandNeeds::Series,
            .run = [](const CommandContext& c) { ShowNeighbour(c, -1); }},
        {.guid = "{9D51F436-0015-460F-A41D-C0EF2EB64ABB}",
            .name = "actSplitSerieByImgTime",
            .category = "GUI",
            .caption = text::SplitSeriesByTime,
            .icon = "split",
            .needs = CommandNeeds::Series,
            .run = SplitSeries},
        {.guid = "{8C827440-E388-428C-BEE5-DECEC59203FE}",
            .name = "cmdSplitSerieLimit",
            .category = "Serieshandling",
            .caption = text::LimitForSplitting,
            .icon = "chronometer",
            .needs = CommandNeeds::Series,
            .run = AskForSplitLimit},
        {.guid = "{E0341FB0-7F8D-421C-B279-15022F8CAA34}",
            .name = "actSelectSAAll",
            .category = "GUI",
            .caption = text::SelectAllOfSeries,
            .icon = "edit-select-all",
            .keys = "Ctrl+A",
            .needs = CommandNeeds::Series,
            .run = [](const CommandContext& c) { c.area->SelectAll(); }},
        {.guid = "{98D44923-447C-43EF-BB40-AFECAE8D9F98}",
            .name = "actClearSA",
            .category = "GUI",
            .caption = text::ClearThisArea,
            .icon = "edit-clear-all",
            .needs = CommandNeeds::Series,
            .run = [](const CommandContext& c) { c.area->Clear(); }},
        {.guid = "{282CF6E7-7FB1-4DAA-940F-B698D8D67E24}",
            .name = "actClearSelected",
            .category = "GUI",
            .caption = text::RemoveSelectedImages,
            .icon = "edit-delete-remove",
            .needs = CommandNeeds::Series,
            .run = RemoveSelected,
            .isPossible = ShowsItsImages},
        SortTypeCommand({.guid = "{744B89B2-B916-42EF-AEC8-81D37462E69D}",
                            .name = "actSortTypeImagenumber",
                            .caption = text::ByImageNumber,
                            .icon = "view-sort-ascending-name"},
            ViewSortType::ImageNumber),
        SortTypeCommand({.guid = "{C23FEA9F-536F-4D8E-85A8-7A05EC349D82}",
                            .name = "actSortTypeLoaded",
                            .caption = text::AsLoaded,
                            .icon = "view-history"},
            ViewSortType::Loaded),
        SortDirectionCommand({.guid = "{5E980489-0CA9-4172-A5D5-625B18A3ACEF}",
                                 .name = "actSortDirectionAscending",
                                 .caption = text::Ascending,
                                 .icon = "view-sort-ascending"},
            false),
        SortDirectionCommand({.guid = "{A4A71E45-D133-4EF8-A37A-99811027A94C}",
                                 .name = "actSortDirectionDescending",
                                 .caption = text::Descending,
                                 .icon = "view-sort-descending"},
            true),
        SortCommand({.guid = "{95F84961-D730-4353-91DD-96EFC7E84950}",
                        .name = "actSort",
                        .caption = text::Sort,
                        .icon = "view-sort"},
            ViewSortType::ImageNumber),
        ConfigSwitch(gui, gui.ScrollSynchronized,
            {.guid = "{AE68055F-2EEA-4EF7-921F-5E59B6107342}",
                .name = "actSyncScroll",
                .category = "SyncScrolling",
                .caption = text::ScrollTogetherOption,
                .icon = "link"}),
        ConfigSwitch(gui, gui.SyncBySlicePosition,
            {.guid = "{6D52FEF1-46BC-4C51-A2DA-BC41F0CCCA05}",
                .name = "actSyncScrollBySlicePosition",
                .category = "SyncScrolling",
                .caption = text::BySlicePosition,
                .icon = "view-object-histogram-linear"}),
        ConfigSwitch(gui, gui.StacksOnly,
            {.guid = "{E54BCB9C-A210-444C-9B81-DB5F1E0DC757}",
                .name = "actSyncScrollStacksOnly",
                .category = "SyncScrolling",
                .caption = text::OnlyStacks,
                .icon = "view-pages-continuous"}),
        ConfigSwitch(gui, gui.SameFrameOfReferenceOnly,
            {.guid = "{F9AF580A-BE89-46F5-84DC-B996CAECDD01}",
                .name = "actSyncScrollIngnoreFrameOfRefUID",
                .category = "SyncScrolling",
                .caption = text::SameFrameOfReferenceOnly,
                .icon = "crosshairs"}),
        ConfigSwitch(gui, gui.ParallelSeriesOnly,
            {.guid = "{3DB36EF0-BDF8-46B3-B0E1-3ADEAC633E69}",
                .name = "actSyncScrollParalellSeriesOnly",
                .category = "SyncScrolling",
                .caption = text::OnlyParallelSeries,
                .icon = "distribute-horizontal"}),
    };
}
