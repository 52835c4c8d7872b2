/*
 * Hangs mammograms by a chosen layout and keeps neighbours aligned in size, zoom and pan. A
 * function key enters through ApplyMammoLayout, which fills the areas and remembers them in
 * m_chosen, so that Complete can add series that arrive later. ViewsChanged leads to Arrange,
 * which rebuilds m_places from the grid, prepares newcomers and releases what no longer hangs in a
 * pair. FilterChanged finds the place of a changed setting and passes the change on.
 * ApplyMammoLayout, Arrange and FilterChanged hold m_isChanging while they write, so that the
 * notifications they cause don't start this work again.
 */
#include "viewer/mammo/MammographyHelper.h"

#include "data/container/PatientTree.h"
#include "filters/framework/FilterSetting.h"
#include "filters/measurements/MeasurementSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/services/Guarded.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataContainer.h"
#include "interfaces/ViewItem.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/grid/SeriesPlacement.h"
#include "viewer/mammo/MammoStudies.h"

#include <QScopedValueRollback>
#include <QWidget>

namespace {

constexpr Orientation kMirrored(6); // left and right exchanged

// Areas 0 and 1 are a pair, 2 and 3, and so on.
bool HasPairsOfAreas(const TSeriesGrid& grid)
{
    // With three columns, areas 2 and 3 would stand in different rows. An area with several tiles
    // shows more than one image and can't be half of a pair.
    const int columns = grid.GetLayout().GetColumns();
    return (columns == 2 || columns == 4) && grid.GetLayout().GetRows() <= 2
        && std::ranges::all_of(grid.GetAreas(), &TSeriesArea::IsSingleTile);
}

std::shared_ptr<IViewItem> ViewIn(const ISeriesArea* area)
{
    return area ? area->GetViewPort(0)->GetViewItem() : nullptr;
}

std::shared_ptr<IViewItem> ViewOf(const std::weak_ptr<ISeries2SAConnection>& place)
{
    const auto connection = place.lock();
    return connection ? ViewIn(connection->GetSeriesArea()) : nullptr;
}

std::shared_ptr<IImageItem> ImageIn(const ISeriesArea* area)
{
    const auto view = ViewIn(area);
    return view ? view->GetImageItem() : nullptr;
}

bool IsMammogram(const IImageItem& image)
{
    return image.GetModality() == QLatin1String("MG");
}

// Nothing when the image doesn't tell.
std::optional<bool> ShowsRightBreast(IImageItem& image)
{
    // Even view numbers are right breasts, like the 4 and 2 of the layouts. The laterality is
    // asked only when the view is 0.
    if (const int view = image.GetMammoView())
        return view % 2 == 0;
    const TDataset* header = DatasetOf(&image);
    const QString side = header ? header->GetString(tag::ImageLaterality).trimmed() : QString();
    return side == QLatin1String("R") ? std::optional(true)
        : side == QLatin1String("L")  ? std::optional(false)
                                      : std::nullopt;
}

// The size of the picture in millimetres, as rulers measure; empty when it isn't known.
QSizeF SizeOf(const IViewItem& view)
{
    const auto image = view.GetImageItem();
    const QSizeF spacing = PixelSizeOf(view);
    // At 0.1 mm a pixel, 2000 by 3000 pixels give 200 by 300 mm.
    return spacing.isEmpty()
        ? QSizeF()
        : QSizeF(image->GetWidth() * spacing.width(), image->GetHeight() * spacing.height());
}

QSizeF SpacingOf(const IViewItem& view)
{
    const QSizeF spacing = PixelSizeOf(view);
    // PartnerPan divides by this, so it must not be zero; without a known size the pan is counted
    // in pixels.
    return spacing.isEmpty() ? QSizeF(1, 1) : spacing;
}

std::shared_ptr<TSeries> SeriesFor(const MammoPlace& place, const MammoStudies& studies)
{
    return (place.isPrior ? studies.prior : studies.current)[place.view];
}

std::shared_ptr<TSeries> SeriesIn(const ISeriesArea& area)
{
    const auto connection = area.GetConnection();
    return connection ? connection->GetSeries() : nullptr;
}

std::shared_ptr<TStudy> StudyOf(const std::weak_ptr<ISeries2SAConnection>& place)
{
    const auto connection = place.lock();
    const auto series = connection ? connection->GetSeries() : nullptr;
    return series ? series->GetStudy() : nullptr;
}

template <class Setting> std::shared_ptr<Setting> FindSetting(const std::shared_ptr<IViewItem>& view)
{
    // Each type other than TLTransformationFS is looked up as window and level, so a third type
    // needs a branch of its own here; otherwise the cast gives null.
    constexpr bool isPlacement = std::is_same_v<Setting, TLTransformationFS>;
    return view ? std::dynamic_pointer_cast<Setting>(
               view->FindFilterSetting(isPlacement ? filterid::Transformation : filterid::WindowLevel))
                : nullptr;
}

// The pan of the partner: as far in millimetres, in the mirror where they lean at opposite sides.
QPointF PartnerPan(
    const TransformationValues& from, QSizeF spacing, const TransformationValues& to, QSizeF toSpacing)
{
    // The pan goes from image pixels to millimetres on the screen, is mirrored there, and returns
    // to the pixels of the partner. For two unturned images that lean at opposite sides, 10 pixels
    // of 0.1 mm are 1 mm, which becomes -1 mm, or -20 pixels of 0.05 mm.
    QPointF shift = from.orientation.MapDirection(
        {from.centre.x() * spacing.width(), from.centre.y() * spacing.height()});
    if (from.lean != to.lean)
        shift.setX(-shift.x());
    const QPointF pan = to.orientation.Inverse().MapDirection(shift);
    return {pan.x() / toSpacing.width(), pan.y() / toSpacing.height()};
}

// What the user chooses; ranges and tables belong to the image.
void TakeWindow(WindowLevelValues& values, const WindowLevelValues& from)
{
    static_cast<ChosenCurve&>(values) = from;
    values.window = from.window;
    values.level = from.level;
    values.isForRange = from.isForRange;
    values.dynamic = from.dynamic;
    values.inverse = from.inverse;
    values.colourShift = from.colourShift;
    // An index of zero or more counts the tables of the source image and would pick an unrelated
    // one here, so it isn't taken over.
    if (from.voiLut < 0)
        values.voiLut = -1;
}

}

std::shared_ptr<IViewItem> FindMammogram(IViewerWindow& window, const std::shared_ptr<IViewItem>& active)
{
    if (!GUIConfig().IsMammoModuleActive())
        return nullptr;
    std::shared_ptr<IViewItem> view = active;
    const ISeriesGrid& grid = window.GetSeriesGrid();
    // The grid is searched only when no view is active, and the search ends at the first area with
    // a view, whatever that shows. An active image of another kind thus gives null even with a
    // mammogram beside it.
    for (int i = 0; !view && i < grid.GetSeriesAreaCount(); ++i)
        view = ViewIn(grid.GetSeriesArea(i));
    const auto image = view ? view->GetImageItem() : nullptr;
    return image && image->GetMammoView() != 0 ? view : nullptr;
}

TMammographyHelper::TMammographyHelper(IViewerWindow& window)
    : QObject(window.GetWidget())
    , m_window(window)
{
    if (const auto gui = FindService<IGUIManager>())
        m_subscriptions.push_back(gui->AddObserver(this));
    // A filter that isn't there is passed over; only its changes go unheard.
    for (const std::string_view id :
        {filterid::Transformation, filterid::WindowLevel, filterid::Measurements})
        if (const auto filter = FindFilter(id))
            m_subscriptions.push_back(filter->AddListener(this));
}

TMammographyHelper& TMammographyHelper::Of(IViewerWindow& window)
{
    // The helper is a child of the widget, which makes it findable here and deletes it with the
    // widget; callers must not delete it. The class has no Q_OBJECT macro, so qobject_cast
    // couldn't recognise it.
    for (QObject* child : window.GetWidget()->children())
        if (auto* helper = dynamic_cast<TMammographyHelper*>(child))
            return *helper;
    return *new TMammographyHelper(window);
}

// Hanging by function keys

void TMammographyHelper::ApplyMammoLayout(const MammoLayout& layout, const IViewItem& view)
{
    const auto container = RequireService<IDataContainer2>("IDataContainer2");
    const auto patient = container->FindPatient(TDicomIdfrs::CreateForItem(*view.GetDataItem()));
    if (!patient)
        return;
    const MammoStudies studies = CollectMammograms(*patient);
    m_chosen = {layout, patient, {}};
    const ISeriesArea* first = nullptr;
    {
        // Holds back ViewsChanged while areas come and go. The single Arrange below then sees the
        // finished grid instead of pairs that are half filled.
        const QScopedValueRollback changing(m_isChanging, true);
        DivideGrid(m_window.GetSeriesGrid(), layout.columns, layout.rows);
        for (const MammoPlace& place : layout.GetPlaces()) {
            // The number of places hung so far is the index of the next area. A missing series is
            // therefore recorded as null too, which keeps hung in step with the places of the
            // layout.
            ISeriesArea& area = *m_window.GetSeriesGrid().GetSeriesArea(std::ssize(m_chosen->hung));
            const auto series = SeriesFor(place, studies);
            if (series)
                series->Connect(&area);
            else
                area.Clear();
            m_chosen->hung.push_back(series);
            first = !first && series ? &area : first;
        }
    }
    // With no former places, Arrange treats each mammogram as a newcomer and calls Begin for it.
    m_places.clear(); // mammograms that hung there before begin anew, too
    Arrange();
    // This change makes the image at its side take over the zoom.
    if (const auto shown = layout.isPixelForPixel ? ViewIn(first) : nullptr) {
        // The flag has been reset by now, so Changed can reach FilterChanged, and FollowPlacement
        // hands the zoom to the neighbour.
        const AutomaticChanges automatic;
        shown->SetHighlighted(true);
        if (const auto setting = shown->FindFilterSetting(filterid::Transformation))
            setting->Changed(nullptr); // the view may have been rendered before it was highlighted
    }
}

bool TMammographyHelper::IsChosenFor(int patientKey) const
{
    // Another number of areas than was hung means that the grid has been divided anew since the
    // key was pressed, so the choice no longer holds.
    const bool stillHangs =
        m_chosen && HasPairs() && m_window.GetSeriesGrid().GetSeriesAreaCount() == std::ssize(m_chosen->hung);
    const auto patient = stillHangs ? m_chosen->patient.lock() : nullptr;
    return patient && patient->GetKey() == patientKey;
}

void TMammographyHelper::Complete()
{
    // Queued, so that HangNews runs from the event loop after the caller has returned. With this
    // as the context, the call is dropped if the helper is deleted first.
    QMetaObject::invokeMethod(
        this, [this] { Guarded([this] { HangNews(); }); }, Qt::QueuedConnection);
}

void TMammographyHelper::HangNews()
{
    // Checked when the queued call runs, since the layout may have been ended or the patient
    // removed in the meantime.
    const auto patient = m_chosen ? m_chosen->patient.lock() : nullptr;
    if (!patient || !IsChosenFor(patient->GetKey()))
        return;
    const MammoStudies studies = CollectMammograms(*patient);
    const std::vector<MammoPlace> places = m_chosen->layout.GetPlaces();
    for (int i = 0; i < std::ssize(places); ++i) {
        ISeriesArea& area = *m_window.GetSeriesGrid().GetSeriesArea(i);
        const auto series = SeriesFor(places[i], studies);
        const auto shown = SeriesIn(area);
        // An empty area is free. If X was hung and still shows, a better series Y may replace it;
        // if the user has put Z there, Z stays.
        const bool isTaken = shown && shown != m_chosen->hung[i].lock(); // by what the user has put there
        if (!series || series == shown || isTaken)
            continue;
        series->Connect(&area);
        // Without this the next call would take the new series for one that the user has put
        // there.
        m_chosen->hung[i] = series;
    }
}

// Side by side

void TMammographyHelper::ViewsChanged(ISeriesArea& area)
{
    const auto& grid = dynamic_cast<const TSeriesGrid&>(m_window.GetSeriesGrid());
    // During a division the areas and the layout disagree in number, and FindPlaces could ask for
    // a neighbour that doesn't exist.
    const bool isBeingDivided = grid.GetSeriesAreaCount() != grid.GetLayout().GetTileCount();
    if (area.GetSeriesGrid() == &grid && !isBeingDivided && !m_isChanging)
        Arrange();
}

std::vector<TMammographyHelper::Place> TMammographyHelper::FindPlaces() const
{
    std::vector<Place> places;
    const auto& grid = dynamic_cast<const TSeriesGrid&>(m_window.GetSeriesGrid());
    // An empty result makes Arrange release all former places, for instance when the grid gets
    // three columns.
    if (!GUIConfig().IsMammoModuleActive() || !HasPairsOfAreas(grid))
        return places;
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
        const ISeriesArea* area = grid.GetSeriesArea(i);
        const auto image = ImageIn(area);
        if (!image || !IsMammogram(*image))
            continue;
        // Flipping the lowest bit gives the other half of the pair: 0 and 1, 2 and 3.
        const ISeriesArea* beside = grid.GetSeriesArea(i ^ 1);
        const auto partner = ImageIn(beside);
        const bool isBesideOther = partner && !IsMammogram(*partner);
        const bool isAtLeft = i % 2 == 0; // right breasts hang at the left
        // An image that doesn't tell its side is taken to hang where it belongs, so it isn't
        // mirrored.
        const bool isRight = ShowsRightBreast(*image).value_or(isAtLeft);
        const bool isMirrored = isRight != isAtLeft && !isBesideOther && GUIConfig().AutoRotateMammoImages;
        // A right breast in area 0 leans right as it is. A left one there is mirrored and then
        // leans right too, so both touch the middle of the pair; where mirroring is off or another
        // kind of image hangs beside it, it leans left.
        places.push_back({.connection = area->GetConnection(),
            .partner = beside->GetConnection(),
            .orientation = isMirrored ? kMirrored : Orientation(),
            .lean = isRight != isMirrored ? Lean::Right : Lean::Left, // towards the chest wall
            .pixelSize = PixelSizeOf(*ViewIn(area))});
    }
    return places;
}

void TMammographyHelper::Arrange()
{
    const std::vector<Place> former = std::exchange(m_places, FindPlaces());
    if (former.empty() && m_places.empty())
        return;
    const QScopedValueRollback changing(m_isChanging, true);
    const AutomaticChanges automatic;
    // Only what still hangs somewhere but has lost its place is reset; a connection that is gone
    // has no view and is passed over in Release.
    for (const Place& place : former)
        if (!Find(m_places, place))
            Release(place);
    std::vector<const Place*> news;
    for (Place& place : m_places) {
        if (IsUnchanged(place, former)) {
            // FindPlaces starts each revision at 0. Without the known one, FollowWindow would take
            // an old choice of the user for a new one.
            place.windowRevision = Find(former, place)->windowRevision;
        } else {
            Begin(place);
            news.push_back(&place);
        }
    }
    // Must follow each Begin, because sizes are measured as the images are turned.
    ShareRoom();
    // A newcomer takes over zoom and pan from a neighbour that was already there. If both are new,
    // both have just begun alike and neither leads.
    for (const Place* place : news)
        if (const Place* partner = FindPartner(*place);
            partner && std::ranges::find(news, partner) == news.end())
            FollowPlacement(*partner);
}

const TMammographyHelper::Place* TMammographyHelper::Find(
    const std::vector<Place>& places, const Place& place)
{
    // Only the connection is compared, so FindPartner can search with a Place in which nothing
    // else is set.
    const auto found = std::ranges::find(
        places, place.connection.lock(), [](const Place& p) { return p.connection.lock(); });
    return found == places.end() ? nullptr : &*found;
}

// Two mammograms that hung apart may have been enlarged by turns: they begin anew side by side.
bool TMammographyHelper::IsUnchanged(const Place& place, const std::vector<Place>& former) const
{
    const Place* known = Find(former, place);
    if (!known || known->orientation != place.orientation || known->lean != place.lean)
        return false;
    const Place* partner = FindPartner(place);
    // A mammogram stays as it is when it is alone or its neighbour is a newcomer, which will
    // follow it. If A and C, both known, now stand together for the first time, both begin anew.
    return !partner || !Find(former, *partner) || known->partner.lock() == place.partner.lock();
}

// Makes the mammogram lie as its place wants it. All images of its series lie so, also those that come later.
void TMammographyHelper::Begin(Place& place)
{
    const auto connection = place.connection.lock();
    const auto filter = FindFilter(filterid::Transformation);
    // A new setting, rather than an edit of the present one, drops the earlier zoom and pan.
    const auto setting =
        filter ? std::dynamic_pointer_cast<TLTransformationFS>(filter->CreateFilterSetting()) : nullptr;
    if (!setting || !connection->GetSeries())
        return;
    connection->GetSeries()->ShareSetting(setting);
    EditValues(*setting, nullptr, [&](TransformationValues& values) {
        values.orientation = place.orientation;
        values.lean = place.lean;
    });
    if (const auto window = FindSetting<TWindowLevelFS>(ViewOf(place.connection)))
        // What was chosen before, here or elsewhere, isn't shared
        place.windowRevision = window->GetUserRevision();
}

// The image still hangs there, but no longer in a pair. What the user has enlarged stays in the middle.
void TMammographyHelper::Release(const Place& place)
{
    const auto view = ViewOf(place.connection);
    if (const auto setting = FindSetting<TLTransformationFS>(view))
        EditValues(*setting, nullptr, [&](TransformationValues& values) {
            // Comes first, while lean and room still have the values with which the image was
            // placed.
            values.centre =
                values.zoomFactor == 1 ? QPointF() : PanOf(values, view->GetTransformInfo()->GetPlacement());
            // Takes back only the orientation that the place gave; if the user has turned the
            // image since, his choice stays.
            if (values.orientation == place.orientation)
                values.orientation = {};
            values.lean = Lean::None;
            values.room = {};
        });
}

// All mammograms are shown at one size and whole, however large their detectors were and however they are
// turned.
void TMammographyHelper::ShareRoom() const
{
    QSizeF room(0, 0);
    bool isKnown = true;
    for (const Place& place : m_places) {
        const auto view = ViewOf(place.connection);
        const auto setting = FindSetting<TLTransformationFS>(view);
        // A quarter turn exchanges the sides, so 180 by 240 mm counts as 240 by 180. The room
        // takes the greater of each side: 180 by 240 and 240 by 200 give 240 by 240.
        const QSizeF size = setting ? setting->GetValues().orientation.Map(SizeOf(*view)) : QSizeF();
        room = room.expandedTo(size);
        isKnown = isKnown && !size.isEmpty();
    }
    // A single unknown size empties the room for all, since the others would otherwise be scaled
    // by a measure that this one lacks.
    if (!isKnown)
        room = QSizeF();
    for (const Place& place : m_places) {
        const auto setting = FindSetting<TLTransformationFS>(ViewOf(place.connection));
        if (setting && setting->GetValues().room != room) // an equal room would render it again
            EditValues(*setting, nullptr, [&](TransformationValues& values) { values.room = room; });
    }
}

void TMammographyHelper::FilterChanged(const std::shared_ptr<IFilterSetting>& setting)
{
    // Changes written by this object come back here as notifications; following them would send
    // them to and fro between the partners.
    if (!setting || m_isChanging)
        return;
    const std::string_view filter = setting->GetFilter().GetFilterID();
    for (Place& place : m_places) {
        const auto view = ViewOf(place.connection);
        // Finds the place whose view uses this very setting; changes in other windows or outside
        // the pairs match none.
        if (!view || view->FindFilterSetting(filter) != setting)
            continue;
        const QScopedValueRollback changing(m_isChanging, true);
        if (filter == filterid::WindowLevel)
            return FollowWindow(place);
        if (filter == filterid::Measurements)
            return FollowCalibration(place);
        ShareRoom(); // the image may have been turned
        return FollowPlacement(place);
    }
}

void TMammographyHelper::FollowCalibration(Place& place) const
{
    const auto view = ViewOf(place.connection);
    const QSizeF pixelSize = PixelSizeOf(*view);
    const auto setting = FindSetting<TLTransformationFS>(view);
    // Ends here for measurements that don't change the pixel size. The new size is stored in the
    // same step, so one calibration is followed once.
    if (!setting || std::exchange(place.pixelSize, pixelSize) == pixelSize)
        return;
    ShareRoom();
    FollowPlacement(place);
    setting->Changed(nullptr); // ShareRoom tells nobody when the room stays the same
}

void TMammographyHelper::FollowPlacement(const Place& place) const
{
    const Place* other = FindPartner(place);
    const auto view = ViewOf(place.connection);
    const auto partner = other ? ViewOf(other->connection) : nullptr;
    const auto from = FindSetting<TLTransformationFS>(view);
    const auto to = FindSetting<TLTransformationFS>(partner);
    if (!from || !to)
        return;
    const TransformationValues wanted = from->GetValues();
    // Orientation and lean remain the partner's own and steer the conversion of the pan; the room
    // is left to ShareRoom.
    EditValues(*to, nullptr, [&](TransformationValues& values) {
        values.zoomFactor = wanted.zoomFactor;
        values.preview = wanted.preview;
        values.centre = PartnerPan(wanted, SpacingOf(*view), values, SpacingOf(*partner));
    });
}

void TMammographyHelper::FollowWindow(Place& place)
{
    const auto from = FindSetting<TWindowLevelFS>(ViewOf(place.connection));
    // Only what the user changes here is shared: neither the window that an image begins with, nor that which
    // he has once left it with.
    const int revision = from->GetUserRevision();
    // Zero means that the user has chosen nothing. With revision 5, stored 3 and last seen 4 the
    // change is new; a second notification with 5 is not.
    const bool isNew = revision != 0 && revision != from->GetStoredRevision()
        && revision != std::exchange(place.windowRevision, revision);
    const auto study = StudyOf(place.connection);
    const bool isCompared = std::ranges::any_of(m_places, [&](const Place& other) {
        const auto shown = StudyOf(other.connection);
        return shown && shown != study;
    });
    // The revision has been noted by now even if nothing is shared, so switching the
    // synchronisation on later doesn't spread an old choice.
    if (!isNew || !GUIConfig().EnableMammoSync || isCompared)
        return;
    for (Place& other : m_places) {
        const auto to = FindSetting<TWindowLevelFS>(ViewOf(other.connection));
        if (!to || to == from)
            continue;
        EditValues(*to, nullptr, [&](WindowLevelValues& values) { TakeWindow(values, from->GetValues()); });
        // Noting the revision after the edit keeps the copied window from counting as a new choice
        // made in that view.
        other.windowRevision = to->GetUserRevision();
    }
}
