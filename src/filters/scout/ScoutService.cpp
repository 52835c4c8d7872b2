/*
 * Keeps the scout lines of all viewer windows up to date. UpdateAll goes through the windows and
 * UpdateGrid through the views of one grid: it collects the slices that may cut them, then gives
 * every view its lines, or an empty list where none belong. Between Initialize and Finalize the
 * service is subscribed to the GUI, the data container and the scout configuration.
 */
#include "filters/scout/ScoutService.h"

#include "data/container/PatientTree.h"
#include "foundation/services/Guarded.h"
#include "frame/config/viewer/ScoutConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/Viewer.h"

namespace {

std::shared_ptr<TSeries> SeriesOf(const ISeriesArea& area)
{
    const auto connection = area.GetConnection();
    return connection ? connection->GetSeries() : nullptr;
}

// Nothing where the images have none.
std::optional<int> SeriesNumberOf(const TSeries& series)
{
    // The first image speaks for the whole series. An empty series, or a number that can't be
    // parsed, gives nothing rather than 0, which would pass for the lowest.
    const auto instances = series.GetReadAccess();
    const auto image = instances.IsEmpty() ? nullptr : Supports<IImageItem>(instances[0]->GetDataItem());
    bool isNumber = false;
    const int number = image ? image->GetSeriesNumber().toInt(&isNumber) : 0;
    return isNumber ? std::optional(number) : std::nullopt;
}

// The lowest number is usually that of the localizer.
std::optional<int> LowestSeriesNumber(const TStudy& study)
{
    std::optional<int> lowest;
    for (const auto& series : study.GetReadAccess())
        if (const auto number = SeriesNumberOf(*series); number && (!lowest || *number < *lowest))
            lowest = number;
    return lowest;
}

bool ShowsLines(const ISeriesArea& area)
{
    switch (ScoutConfig().ScoutMode) {
    case ScoutLines::None:
        return false;
    case ScoutLines::InFirstSeries:
        break;
    default:
        return true;
    }
    const auto series = SeriesOf(area);
    const auto study = series ? series->GetStudy() : nullptr;
    // Without a study there is nothing to compare, so lines are shown. Of series 2, 5 and one
    // without a number, only 2 shows them; if none has a number, both sides are empty and all do.
    return !study || SeriesNumberOf(*series) == LowestSeriesNumber(*study);
}

}

TScoutService::TScoutService(std::shared_ptr<TScoutFilter> filter)
    : m_filter(std::move(filter))
    , m_update([this] { Guarded([this] { UpdateAll(); }); })
{
}

void TScoutService::Initialize()
{
    m_subscriptions.push_back(GetGUIManager()->AddObserver(this));
    m_subscriptions.push_back(RequireService<IDataContainer2>("IDataContainer2")->AddEventSink(this));
    m_subscriptions.push_back(ScoutConfig().Attach(this));
}

void TScoutService::Finalize()
{
    // Subscriptions end before the update is cancelled, so that none of them can ask for another
    // one afterwards.
    m_subscriptions.clear();
    m_update.Cancel();
}

void TScoutService::UpdateAll()
{
    const auto windows = GetViewerWindows();
    for (int i = 0; i < windows->GetCount(); ++i)
        UpdateGrid(windows->GetWindow(i)->GetSeriesGrid());
}

void TScoutService::UpdateGrid(const ISeriesGrid& grid)
{
    const auto gui = GetGUIManager();
    const auto active = gui->GetActiveViewItem();
    const ISeriesArea* activeArea = gui->GetActiveSeriesArea();
    // Only the grid with the active area gets a focused slice; the others show just the ends of
    // their series.
    const bool isFocusHere = activeArea && activeArea->GetSeriesGrid() == &grid;
    // Without an active view the list is empty, and the loop below clears the lines everywhere.
    const auto slices = active ? CollectSlices(grid, isFocusHere ? SliceOf(active) : SliceFrame())
                               : std::vector<CuttingSlice>();

    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
        const ISeriesArea& area = *grid.GetSeriesArea(i);
        const bool showsLines = !slices.empty() && ShowsLines(area);
        for (int tile = 0; tile < area.GetViewPortCount(); ++tile)
            if (const auto view = area.GetViewPort(tile)->GetViewItem())
                ShowScoutLines(m_filter, *view,
                    showsLines && view != active ? MakeScoutLines(SliceOf(view), slices)
                                                 : std::vector<ScoutLine>());
    }
}

std::vector<CuttingSlice> TScoutService::CollectSlices(const ISeriesGrid& grid, const SliceFrame& focused)
{
    std::vector<CuttingSlice> slices;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (const auto connection = grid.GetSeriesArea(i)->GetConnection())
            for (const SliceFrame& end : m_ends.GetEnds(connection))
                if (end != focused)
                    slices.push_back({end, false});
    if (focused.image)
        slices.push_back({focused, true}); // the last line is drawn over the others
    return slices;
}
