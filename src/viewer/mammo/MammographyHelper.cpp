#include "viewer/mammo/MammographyHelper.h"

#include "data/container/PatientTree.h"
#include "filters/framework/FilterSetting.h"
#include "filters/transform/TransformationSetting.h"
#include "filters/windowlevel/WindowLevelSetting.h"
#include "foundation/identity/DicomIdfrs.h"
#include "foundation/services/Guarded.h"
#include "frame/config/viewer/GUIGeneralConfig.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataContainer.h"
#include "interfaces/ViewItem.h"
#include "viewer/mammo/MammoStudies.h"
#include "viewer/protocols/HangableStudies.h"

#include <QScopedValueRollback>
#include <QWidget>

namespace {

constexpr Orientation kMirrored(6); // left and right exchanged

// Where the chest wall is: right breasts are taken with theirs at the right.
Lean ChestWallOf(const IImageItem& image, Orientation orientation)
{
    const bool isRightBreast = image.GetMammoView() % 2 == 0;
    return isRightBreast != orientation.IsMirrored() ? Lean::Right : Lean::Left;
}

QSizeF SpacingOf(const IViewItem& view)
{
    const auto image = view.GetImageItem();
    const QSizeF spacing = image ? image->GetFrameFacts(view.GetFrameIndex()).pixelSpacing : QSizeF();
    return spacing.isEmpty() ? QSizeF(1, 1) : spacing;
}

std::shared_ptr<TSeries> SeriesFor(const MammoPlace& place, const MammoStudies& studies)
{
    return (place.isPrior ? studies.prior : studies.current)[place.view];
}

template <class Setting> std::shared_ptr<Setting> FindSetting(const IViewItem& view, std::string_view filter)
{
    return std::dynamic_pointer_cast<Setting>(view.FindFilterSetting(filter));
}

// The pan of the partner: as far in millimetres, in the mirror where they lean at opposite sides.
QPointF PartnerPan(
    const TransformationValues& from, QSizeF spacing, const TransformationValues& to, QSizeF toSpacing)
{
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
    values.dynamic = from.dynamic;
    values.inverse = from.inverse;
    values.colourShift = from.colourShift;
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
    for (int i = 0; !view && i < grid.GetSeriesAreaCount(); ++i)
        view = grid.GetSeriesArea(i)->GetViewPort(0)->GetViewItem();
    const auto image = view ? view->GetImageItem() : nullptr;
    return image && image->GetMammoView() != 0 ? view : nullptr;
}

TMammographyHelper::TMammographyHelper(IViewerWindow& window)
    : QObject(window.GetWidget())
    , m_window(window)
{
    for (const std::string_view id : {filterid::Transformation, filterid::WindowLevel})
        if (const auto filter = FindFilter(id))
            m_filters.push_back(filter->AddListener(this));
}

TMammographyHelper& TMammographyHelper::Of(IViewerWindow& window)
{
    for (QObject* child : window.GetWidget()->children())
        if (auto* helper = dynamic_cast<TMammographyHelper*>(child))
            return *helper;
    return *new TMammographyHelper(window);
}

void TMammographyHelper::BeginLayout(bool hasPriors)
{
    m_places.assign(m_window.GetSeriesGrid().GetSeriesAreaCount(), {});
    m_sharesWindow = !hasPriors;
    m_chosen.reset();
}

bool TMammographyHelper::IsArranged() const
{
    if (!m_sharesWindow && !m_chosen)
        return false;
    for (int i = 0; i < std::ssize(m_places); ++i)
        if (GetView(i))
            return true;
    return false;
}

bool TMammographyHelper::IsChosenFor(int patientKey) const
{
    const auto patient = m_chosen && IsArranged() ? m_patient.lock() : nullptr;
    return patient && patient->GetKey() == patientKey;
}

void TMammographyHelper::Complete()
{
    QMetaObject::invokeMethod(
        this, [this] { Guarded([this] { HangNews(); }); }, Qt::QueuedConnection);
}

void TMammographyHelper::HangNews()
{
    const auto patient = m_patient.lock();
    if (!patient || !IsChosenFor(patient->GetKey()))
        return;
    const MammoStudies studies = CollectMammograms(*patient);
    const std::vector<MammoPlace> places = m_chosen->GetPlaces();
    for (int i = 0; i < std::ssize(places); ++i) {
        ISeriesArea& area = *m_window.GetSeriesGrid().GetSeriesArea(i);
        const auto series = SeriesFor(places[i], studies);
        const auto shown = GetView(i) ? m_places[i].series.lock() : nullptr;
        const bool isTaken = !shown && !area.IsEmpty(); // by what the user has put there
        if (!series || series == shown || isTaken)
            continue;
        Hang(*series, *FirstImage(*series), area, places[i].isMirrored);
        const QScopedValueRollback changing(m_isChanging, true);
        if (GetView(i ^ 1))
            FollowPlacement(i ^ 1);
    }
}

void TMammographyHelper::ApplyMammoLayout(const MammoLayout& layout, const IViewItem& view)
{
    const auto container = RequireService<IDataContainer2>("IDataContainer2");
    const auto patient = container->FindPatient(TDicomIdfrs::CreateForItem(*view.GetDataItem()));
    if (!patient)
        return;
    const MammoStudies studies = CollectMammograms(*patient);
    DivideGrid(m_window.GetSeriesGrid(), layout);
    BeginLayout(layout.HasPriors());
    m_chosen = layout;
    m_patient = patient;
    const std::vector<MammoPlace> places = layout.GetPlaces();
    int first = -1;
    for (int i = 0; i < std::ssize(places); ++i) {
        ISeriesArea& area = *m_window.GetSeriesGrid().GetSeriesArea(i);
        if (const auto series = SeriesFor(places[i], studies)) {
            Hang(*series, *FirstImage(*series), area, places[i].isMirrored);
            first = first < 0 ? i : first;
        } else {
            area.Clear();
        }
    }
    // This change makes the image at its side take over the zoom.
    if (const auto shown = layout.isPixelForPixel && first >= 0 ? GetView(first) : nullptr) {
        const AutomaticChanges automatic;
        shown->SetHighlighted(true);
        if (const auto setting = shown->FindFilterSetting(filterid::Transformation))
            setting->Changed(nullptr); // it may have been rendered already
    }
}

void TMammographyHelper::Hang(TSeries& series, IImageItem& image, ISeriesArea& area, bool isMirrored)
{
    series.Connect(&area, true, true);
    const auto filter = FindFilter(filterid::Transformation);
    const auto setting =
        filter ? std::dynamic_pointer_cast<TLTransformationFS>(filter->CreateFilterSetting()) : nullptr;
    if (!setting)
        return;
    const QSizeF spacing = image.GetFrameFacts(0).pixelSpacing;
    m_places.resize(m_window.GetSeriesGrid().GetSeriesAreaCount());
    m_places[area.GetIndex()] = {.series = series.weak_from_this(),
        .size = spacing.isEmpty()
            ? QSizeF()
            : QSizeF(image.GetWidth() * spacing.width(), image.GetHeight() * spacing.height()),
        .placement = setting};

    const QScopedValueRollback changing(m_isChanging, true);
    const AutomaticChanges automatic;
    series.ShareSetting(setting);
    EditValues(*setting, nullptr, [&](TransformationValues& values) {
        values.orientation = isMirrored && GUIConfig().AutoRotateMammoImages ? kMirrored : Orientation();
        values.lean = ChestWallOf(image, values.orientation);
    });
    ShareRoom();
}

// All are shown at one size from the start, however large their detectors were.
void TMammographyHelper::ShareRoom()
{
    QSizeF room(0, 0);
    bool isKnown = true;
    for (const Place& place : m_places)
        if (!place.series.expired()) {
            room = room.expandedTo(place.size);
            isKnown = isKnown && !place.size.isEmpty();
        }
    for (int i = 0; i < std::ssize(m_places); ++i) {
        const auto view = GetView(i);
        const auto setting = std::dynamic_pointer_cast<TLTransformationFS>(
            view ? view->FindFilterSetting(filterid::Transformation) : m_places[i].placement);
        if (setting)
            EditValues(*setting, nullptr,
                [&](TransformationValues& values) { values.room = isKnown ? room : QSizeF(); });
    }
}

std::shared_ptr<IViewItem> TMammographyHelper::GetView(int area) const
{
    const ISeriesGrid& grid = m_window.GetSeriesGrid();
    if (area >= std::ssize(m_places) || grid.GetSeriesAreaCount() != std::ssize(m_places))
        return nullptr;
    const auto series = m_places[area].series.lock();
    const auto connection = grid.GetSeriesArea(area)->GetConnection();
    if (!series || !connection || connection->GetSeries() != series)
        return nullptr;
    const auto views = grid.GetSeriesArea(area)->GetViews();
    return views.empty() ? nullptr : views.front();
}

void TMammographyHelper::FilterChanged(const std::shared_ptr<IFilterSetting>& setting)
{
    if (!setting || m_isChanging)
        return;
    const std::string_view filter = setting->GetFilter().GetFilterID();
    for (int i = 0; i < std::ssize(m_places); ++i) {
        const auto view = GetView(i);
        if (!view || view->FindFilterSetting(filter) != setting)
            continue;
        const QScopedValueRollback changing(m_isChanging, true);
        return filter == filterid::Transformation ? FollowPlacement(i) : FollowWindow(i);
    }
}

void TMammographyHelper::FollowPlacement(int area)
{
    const auto view = GetView(area);
    const auto partner = GetView(area ^ 1);
    const auto from = FindSetting<TLTransformationFS>(*view, filterid::Transformation);
    const auto to = partner ? FindSetting<TLTransformationFS>(*partner, filterid::Transformation) : nullptr;
    if (!to)
        return;
    const TransformationValues wanted = from->GetValues();
    EditValues(*to, nullptr, [&](TransformationValues& values) {
        values.zoomFactor = wanted.zoomFactor;
        values.preview = wanted.preview;
        values.centre = PartnerPan(wanted, SpacingOf(*view), values, SpacingOf(*partner));
    });
}

void TMammographyHelper::FollowWindow(int area)
{
    const auto from = FindSetting<TWindowLevelFS>(*GetView(area), filterid::WindowLevel);
    // Only what the user has changed is shared, not the window that an image begins with.
    const int revision = from->GetUserRevision();
    if (!m_sharesWindow || !GUIConfig().EnableMammoSync || revision == 0
        || revision == std::exchange(m_places[area].windowRevision, revision))
        return;
    for (int i = 0; i < std::ssize(m_places); ++i) {
        const auto other = i == area ? nullptr : GetView(i);
        const auto to = other ? FindSetting<TWindowLevelFS>(*other, filterid::WindowLevel) : nullptr;
        if (!to)
            continue;
        EditValues(*to, nullptr, [&](WindowLevelValues& values) { TakeWindow(values, from->GetValues()); });
        m_places[i].windowRevision = to->GetUserRevision();
    }
}
