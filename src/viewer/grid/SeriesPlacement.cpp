/*
 * Decides in which area a series appears. While images load, HasRoom, LayOut and Place work on the
 * loading window, and the layout it follows has the first say, then the rules for mammograms, then
 * the first free area. The other functions get their grid and arrange series that are already in
 * the patient tree. A series is shown by connecting it to an area, so each search for a free area
 * sees what was placed before it.
 */
#include "viewer/grid/SeriesPlacement.h"

#include "data/container/PatientTree.h"
#include "data/container/SeriesConnection.h"
#include "data/items/DicomKinds.h"
#include "filters/measurements/MeasurementTool.h"
#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/MainThread.h"
#include "viewer/mammo/MammoStudies.h"
#include "viewer/mammo/MammographyHelper.h"
#include "viewer/protocols/HangableStudies.h"
#include "viewer/protocols/LayoutManager.h"
#include "viewer/studies/OpenDocument.h"

#include <QPointer>

namespace {

using SeriesList = std::vector<std::shared_ptr<TSeries>>;

// Collects the series first, study by study, so that callers can connect them after the read
// access has ended.
SeriesList SeriesOf(const TPatient& patient)
{
    SeriesList list;
    for (const auto& study : patient.GetReadAccess())
        for (const auto& series : study->GetReadAccess())
            list.push_back(series);
    return list;
}

std::vector<ISeriesArea*> AreasOf(const ISeriesGrid& grid)
{
    std::vector<ISeriesArea*> areas;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        areas.push_back(grid.GetSeriesArea(i));
    return areas;
}

bool IsMammogram(const IImageItem& image)
{
    return image.GetModality() == QLatin1String("MG");
}

bool IsMammographySeries(const std::shared_ptr<TSeries>& series)
{
    const auto instances = series->GetReadAccess();
    // The first instance speaks for the whole series; an empty series is no mammography.
    const auto image = instances.IsEmpty() ? nullptr : Supports<IImageItem>(instances[0]->GetDataItem());
    return image && IsMammogram(*image);
}

// Reports about the mammograms don't count.
bool HasMammographyStudy(const TPatient& patient)
{
    return std::ranges::any_of(patient.GetReadAccess(), [](const std::shared_ptr<TStudy>& study) {
        const auto series = study->GetReadAccess();
        // One series of mammograms is needed, and the others must be mammograms too or have no
        // image. Mammograms with a report count; mammograms with a series of other images don't.
        return std::ranges::any_of(series, IsMammographySeries)
            && std::ranges::all_of(
                series, [](const auto& s) { return IsMammographySeries(s) || !FirstImage(*s); });
    });
}

// Null for grids without a window, as in a print preview.
TMammographyHelper* MammographyOf(const ISeriesGrid& grid)
{
    IViewerWindow* window = grid.GetOwner();
    // An owner without a widget counts as no window either.
    return window && window->GetWidget() ? &TMammographyHelper::Of(*window) : nullptr;
}

void LayOutMammography(ISeriesGrid& grid)
{
    const MammoLayout layout = FourViewLayout();
    DivideGrid(grid, layout.columns, layout.rows);
    if (TMammographyHelper* helper = MammographyOf(grid))
        helper->EndMammoLayout();
}

// Where a mammogram hangs: right breast on the left, oblique views first. Null for unknown views, which have
// no place of their own.
ISeriesArea* AreaOfView(const ISeriesGrid& grid, int view)
{
    // View 4 goes to area 0 and view 1 to area 3. In a grid of two areas only views 4 and 3 have a
    // place. A view above 4 gives a negative index, for which the grid returns null.
    const int area = 4 - view;
    return view > 0 && area < grid.GetSeriesAreaCount() ? grid.GetSeriesArea(area) : nullptr;
}

void PlaceMammograms(ISeriesGrid& grid, const TPatient& patient)
{
    LayOutMammography(grid);
    // Entries without a series or an image are passed over.
    for (const auto& series : CollectMammograms(patient).current)
        if (const auto image = series ? FirstImage(*series) : nullptr)
            series->Connect(AreaOfView(grid, image->GetMammoView()));
}

void PlaceInFreeAreas(const ISeriesGrid& grid, const SeriesList& list)
{
    const auto areas = AreasOf(grid);
    for (const auto& series : list) {
        // Sought anew for each series, since the one before may have taken an area. A series
        // without images takes none and leaves it to the next.
        const auto area = std::ranges::find_if(areas, [](ISeriesArea* a) { return !a->GetConnection(); });
        if (area == areas.end())
            return;
        if (HasImages(*series))
            series->Connect(*area, true, false);
    }
}

IViewerWindow* LoadingWindow()
{
    const auto windows = FindService<IViewerWindows>();
    return windows ? windows->GetLoadingWindow() : nullptr;
}

ISeriesGrid* LoadingGrid()
{
    IViewerWindow* window = LoadingWindow();
    return window ? &window->GetSeriesGrid() : nullptr;
}

const TLayoutManager* FindLayoutManager()
{
    IViewerWindow* window = LoadingWindow();
    return window ? TLayoutManager::Find(*window) : nullptr;
}

// The place of the series in the layout that the window follows; nothing when the layout has no say about it.
std::optional<int> FindPosition(const TSeries& series, IImageItem& firstImage)
{
    const TLayoutManager* manager = FindLayoutManager();
    return manager ? manager->FindPosition(series, firstImage) : std::nullopt;
}

int ShownPatient(const ISeriesGrid& grid)
{
    // The first area with a series speaks for the grid; -1 means that no patient is shown.
    for (const ISeriesArea* area : AreasOf(grid))
        if (const auto connection = area->GetConnection())
            if (const auto series = connection->GetSeries())
                return series->GetKeys().patient;
    return -1;
}

// Patients are mixed in one window only when the user wants it.
bool BelongsToOthers(const ISeriesGrid& grid, int patientKey)
{
    // When patients may be mixed, -1 stands for nobody, and no patient is kept out.
    const int shown = GUIConfig().MixPatientMode ? -1 : ShownPatient(grid);
    return shown >= 0 && shown != patientKey;
}

ISeriesArea* FindFreeArea(const ISeriesGrid& grid, int patientKey)
{
    if (BelongsToOthers(grid, patientKey))
        return nullptr;
    const auto areas = AreasOf(grid);
    // An area in the midst of an update is passed over even if it shows nothing.
    const auto free = std::ranges::find_if(
        areas, [](const ISeriesArea* area) { return area->IsEmpty() && !area->IsUpdating(); });
    return free == areas.end() ? nullptr : *free;
}

// The mammogram that has to leave its area to this one: it is there for want of a better place, or comes
// after it.
std::shared_ptr<TSeries> FindGuest(const ISeriesGrid& grid, IImageItem& image, int patientKey)
{
    const ISeriesArea* area = AreaOfView(grid, image.GetMammoView());
    const auto connection = area ? area->GetConnection() : nullptr;
    const auto series = connection ? connection->GetSeries() : nullptr;
    // Only mammograms of the same patient are moved; whatever else is in the place stays.
    if (!series || series->GetKeys().patient != patientKey || !IsMammographySeries(series))
        return nullptr;
    const auto shown = FirstImage(*series);
    // With view 3 in area 3, the place of view 1, the first condition holds, as view 3 belongs in
    // area 1. With another image of view 1 there, the order of the two decides.
    return AreaOfView(grid, shown->GetMammoView()) != area || ComesBefore(image, *shown) ? series : nullptr;
}

// A view without a place of its own, or whose place another image of that view has, goes to a free area and
// leaves it to the view that belongs there.
void PlaceMammogram(const ISeriesGrid& grid, IImageItem& image, TSeries& series)
{
    const int patientKey = series.GetKeys().patient;
    ISeriesArea* own = AreaOfView(grid, image.GetMammoView());
    // Both the free area and the guest are found before anything moves, as each Connect changes
    // the answers.
    ISeriesArea* free = FindFreeArea(grid, patientKey);
    const auto guest = FindGuest(grid, image, patientKey);
    // The guest moves out before the new series comes in, so it stays on the screen. Without a
    // free area it isn't moved, and the new series takes its place all the same.
    if (guest && free)
        guest->Connect(free);
    if (own && (own->IsEmpty() || guest))
        series.Connect(own);
    else if (free)
        series.Connect(free);
}

bool IsDrawnOn(const ISeriesArea* area)
{
    return std::ranges::any_of(area->GetViews(), [](const auto& view) { return IsInHand(*view); });
}

bool HangsByView(const IImageItem& image)
{
    return IsMammogram(image) && GUIConfig().IsMammoModuleActive();
}

// Null unless the user has chosen how the mammograms of this patient hang.
TMammographyHelper* FindChosenLayout(const ISeriesGrid& grid, const TSeries& series, const IImageItem& image)
{
    TMammographyHelper* helper =
        HangsByView(image) && image.GetMammoView() != 0 ? MammographyOf(grid) : nullptr;
    return helper && helper->IsChosenFor(series.GetKeys().patient) ? helper : nullptr;
}

// The user may have clicked at an empty area before. Panels and keys are for the first series that comes.
void LeaveEmptyArea(const ISeriesGrid& grid, const ISeriesArea& first)
{
    const auto gui = FindService<IGUIManager>();
    const ISeriesArea* active = gui ? gui->GetActiveSeriesArea() : nullptr;
    // Asked after the first series is connected, so that one is left out. Once another area has a
    // series, the active area stays as the user has it.
    const auto isOther = [&](const ISeriesArea* area) { return area != &first && area->GetConnection(); };
    if (active && active->GetSeriesGrid() == &grid && std::ranges::none_of(AreasOf(grid), isOther))
        gui->SetActiveViewPort(first.GetViewPort(0));
}

}

bool HasImages(const TSeries& series)
{
    // A series that consists of localizers alone counts as having no images.
    return std::ranges::any_of(series.GetReadAccess(), [](const auto& instance) {
        return CanBeViewed(*instance->GetDataItem()) && IsNotLocalizerImage(*instance->GetDataItem());
    });
}

bool TSeriesPlacement::HasRoom(const TSeries& series, IImageItem& firstImage) const
{
    const ISeriesGrid* grid = LoadingGrid();
    const int patientKey = series.GetKeys().patient;
    // A layout that has a say decides alone: when its position is negative, its area is taken or
    // another patient is shown, free areas elsewhere don't count. A position also means that there
    // is a loading window, so the grid isn't null here.
    if (const auto position = FindPosition(series, firstImage))
        return *position >= 0 && !BelongsToOthers(*grid, patientKey)
            && grid->GetSeriesArea(*position)->IsEmpty();
    // The ways that Place can go after the layout; whoever changes one has to change the other, or
    // room is promised that Place doesn't use.
    return grid
        && (FindChosenLayout(*grid, series, firstImage) || FindFreeArea(*grid, patientKey)
            || (HangsByView(firstImage) && FindGuest(*grid, firstImage, patientKey)));
}

bool TSeriesPlacement::LayOut(const IImageItem& image)
{
    if (const TLayoutManager* manager = FindLayoutManager(); manager && manager->DecidesAbout(image))
        return true; // it has divided the window already
    ISeriesGrid* grid = LoadingGrid();
    if (!grid || !HangsByView(image))
        return false;
    // Mammograms that hang already stay what they are to each other.
    const TMammographyHelper* helper = MammographyOf(*grid);
    // Also true without a new division, since the window is then already laid out for mammograms.
    if (!helper || !helper->HasPairs())
        LayOutMammography(*grid);
    return true;
}

void TSeriesPlacement::Place(TSeries& series, IImageItem& firstImage)
{
    const ISeriesGrid* grid = LoadingGrid();
    if (!grid)
        return;
    // Same order as in HasRoom: the layout, the hanging that the user chose, the place by view, a
    // free area.
    if (const auto position = FindPosition(series, firstImage)) {
        series.Connect(grid->GetSeriesArea(*position), true, false);
        return;
    }
    if (TMammographyHelper* helper = FindChosenLayout(*grid, series, firstImage))
        return helper->Complete();
    if (HangsByView(firstImage))
        return PlaceMammogram(*grid, firstImage, series);
    ISeriesArea* area = FindFreeArea(*grid, series.GetKeys().patient);
    if (!area)
        return;
    const bool isLocalizer = firstImage.GetSeriesInstanceUID().contains(QLatin1String("~L"));
    if (isLocalizer && grid->GetSeriesAreaCount() > 1)
        GetGUIManager()->SetActiveViewPort(grid->GetSeriesArea(1)->GetViewPort(0)); // for the images to come
    series.Connect(area, true, false);
    // Not for a localizer: with no other series shown, LeaveEmptyArea would make its area the
    // active one and undo the step above.
    if (!isLocalizer)
        LeaveEmptyArea(*grid, *area);
}

// The thread that loads the document goes on meanwhile.
void TSeriesPlacement::ShowDocument(const std::shared_ptr<IDataItem>& document)
{
    IViewerWindow* const window = GetViewerWindows()->GetLoadingWindow();
    // The document is shared with the call, which may run after the caller has let go of it.
    // QPointer turns null when the window is closed before that.
    RunInMainThread([document, owner = QPointer(window ? window->GetWidget() : nullptr)] {
        Guarded([&] { OpenDocument(*document, owner); });
    });
}

void DivideGrid(ISeriesGrid& grid, int columns, int rows)
{
    // The grid first: areas that it adds take over the tiles of the active one, and the loop then
    // gives them a single tile as well.
    grid.SetLayout(columns, rows);
    for (ISeriesArea* area : AreasOf(grid))
        area->SetLayout(1, 1);
}

void ShowSeries(ISeriesGrid& grid, int patientKey, int firstSeries, bool clearFirst)
{
    if (clearFirst)
        grid.ClearAll();
    const auto container = FindService<IDataContainer2>();
    if (const auto patient = container ? container->GetPatientsList().Find(patientKey) : nullptr) {
        // Only in a cleared grid, as this divides the window anew. The number of the first series
        // has no meaning here.
        if (clearFirst && GUIConfig().IsMammoModuleActive() && HasMammographyStudy(*patient)) {
            PlaceMammograms(grid, *patient);
            SeriesList others = SeriesOf(*patient);
            // The mammograms were hung first, so those with a place drop out here and the rest is
            // spread over the areas that remain.
            std::erase_if(others, [](const auto& series) { return series->GetConnection() != nullptr; });
            PlaceInFreeAreas(grid, others);
        } else {
            SeriesList list = SeriesOf(*patient);
            // The clamp keeps the end inside the list: of 5 series, 7 leaves none, and a negative
            // number leaves them all.
            list.erase(
                list.begin(), list.begin() + std::clamp<std::ptrdiff_t>(firstSeries, 0, std::ssize(list)));
            PlaceInFreeAreas(grid, list);
        }
    }
    GetGUIManager()->SetActiveViewPort(grid.GetSeriesArea(0)->GetViewPort(0));
}

void FillFollowingAreas(const ISeriesGrid& grid)
{
    const auto areas = AreasOf(grid);
    const auto isFree = [](ISeriesArea* area) { return !area->GetConnection(); };
    // The first area with a series is where the sequence begins. Without one, or without a free
    // area, there is nothing to fill.
    auto area = std::ranges::find_if_not(areas, isFree);
    if (area == areas.end() || std::ranges::none_of(areas, isFree))
        return;
    const auto shown = (*area)->GetConnection()->GetSeries();
    const auto patient = shown && shown->GetStudy() ? shown->GetStudy()->GetPatient() : nullptr;
    if (!patient)
        return;

    SeriesList following = SeriesOf(*patient);
    // Of A, B, C and D with B shown, B, C and D remain, and B goes in the next step because it is
    // connected. When the series isn't in the list any more, everything is erased and no area is
    // filled.
    following.erase(following.begin(), std::ranges::find(following, shown));
    std::erase_if(
        following, [](const auto& series) { return series->GetConnection() || !HasImages(*series); });
    for (const auto& series : following) {
        // The search goes on behind the last area used, so gaps before the shown series stay and
        // the series keep their order. After a failure, too, the next series goes to a later area.
        area = std::find_if(area + 1, areas.end(), isFree);
        if (area == areas.end())
            return;
        try {
            series->Connect(*area);
        } catch (const std::exception& error) { // the other series are shown nevertheless
            LogWarning(QStringLiteral("FillFollowingAreas"), QString::fromUtf8(error.what()));
        }
    }
}

ISeriesArea* PrepareSeriesAreaForScan(ISeriesGrid& grid, int patientKey)
{
    if (ISeriesArea* const free = FindFreeArea(grid, patientKey))
        return free;
    std::vector<ISeriesArea*> own = AreasOf(grid);
    // Areas of other patients are left alone; when this patient has none, the scan gets no area.
    std::erase_if(own, [&](const ISeriesArea* area) {
        const auto connection = area->GetConnection();
        const auto series = connection ? connection->GetSeries() : nullptr;
        return !series || series->GetKeys().patient != patientKey;
    });
    if (own.empty())
        return nullptr;
    const auto inHand = std::ranges::find_if(own, IsDrawnOn);
    // The image being worked on keeps its area if the patient has another one. Only the first such
    // area is spared.
    if (own.size() > 1 && inHand != own.end())
        own.erase(inHand);
    // Each series moves one area forward: of A, B and C in three areas, B goes to the first and C
    // to the second, A leaves the screen and the third is for the scan. Ascending order matters,
    // as an area has to pass on its series before it gets the next.
    for (std::size_t i = 0; i + 1 < own.size(); ++i)
        own[i + 1]->GetConnection()->GetSeries()->Connect(own[i], true, true);
    // With a single area the loop does nothing, and its series gives way to the scan.
    own.back()->Clear();
    return own.back();
}
