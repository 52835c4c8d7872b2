/*
 * Shows the pages of a film as they will be printed and lets the user turn, adjust and remove
 * images. The views handed over in m_views are laid out by MakeFields into m_fields, from which
 * ShowPage fills the areas of the grid. A change of the views, the format or the scout lines
 * therefore needs MakeFields first and ShowPage after it. Window level and transformation of the
 * active image are passed on to its series, and the size of the grid follows the paper.
 */
#include "print/preview/FilmPreview.h"

#include "filters/measurements/MeasurementSetting.h"
#include "filters/scout/ScoutLines.h"
#include "filters/transform/TransformationFilter.h"
#include "foundation/services/Guarded.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "viewer/grid/SeriesArea.h"
#include "viewer/grid/SeriesGrid.h"
#include "viewer/views/ViewItemCloner.h"
#include "viewer/views/ViewRefresher.h"

#include <QGraphicsEffect>
#include <QPainter>
#include <QScopedValueRollback>
#include <QShortcut>
#include <QWheelEvent>

#include <set>

namespace {

// A field of the film, in which the wheel turns the pages.
class TFieldPicture : public IAreaPictures
{
public:
    TFieldPicture(std::shared_ptr<IViewItem> view, TFilmPreview& preview)
        : m_views{std::move(view)}
        , m_preview(preview)
    {
    }

    const std::vector<std::shared_ptr<IViewItem>>& GetViews() const override { return m_views; }
    // The page is turned after this function, since this picture is destroyed with its page.
    void Page(IViewItem&, int steps) override
    {
        // The call holds the preview and not this picture, which may be gone when it runs. As the
        // preview is also its context, Qt drops the call if the preview is destroyed first. Only
        // the sign of the steps counts: five steps turn one page.
        QMetaObject::invokeMethod(
            &m_preview,
            [&preview = m_preview, steps] { preview.ShowPage(preview.GetPage() + (steps > 0 ? 1 : -1)); },
            Qt::QueuedConnection);
    }
    void ShowPoint(const Vector3&) override { }
    void PointAt(IViewPort&, const MouseInput&) override { }
    void PointAway() override { }
    void End() override { } // the view stays: the user may turn back to its page

private:
    const std::vector<std::shared_ptr<IViewItem>> m_views;
    TFilmPreview& m_preview;
};

class TReversal : public QGraphicsEffect
{
public:
    using QGraphicsEffect::QGraphicsEffect;

protected:
    void draw(QPainter* painter) override
    {
        QPoint place;
        QImage picture = sourcePixmap(Qt::DeviceCoordinates, &place).toImage();
        picture.invertPixels();
        painter->save();
        // The picture was fetched in device coordinates, so the painter's own transformation would
        // move and scale it a second time.
        painter->setWorldTransform({});
        painter->drawImage(place, picture);
        painter->restore();
    }
};

// Whether the other images of a series follow when the user changes this filter of one.
bool IsShared(const IFilter& filter)
{
    // The constructor listens to these filters alone, so FilterChanged doesn't hear of the others.
    return filter.GetFilterID() == filterid::WindowLevel || filter.GetFilterID() == filterid::Transformation;
}

void SetActive(const IViewItem& view, std::string_view filter, bool isActive)
{
    const auto setting = view.FindFilterSetting(filter);
    // Settings that already have the wanted state send no notice, which spares listeners needless
    // work when ApplyDrawings runs over many views.
    if (setting && setting->GetActive() != isActive) {
        setting->SetActive(isActive);
        setting->Changed(nullptr);
    }
}

}

TFilmPreview::TFilmPreview(QWidget* parent)
    : QWidget(parent)
    , m_grid(new TSeriesGrid(nullptr, this))
{
    setMinimumSize(240, 240);
    m_grid->SetDisplayFormat(QStringLiteral("STANDARD\\1,1"));
    if (const auto refresher = FindService<TViewRefresher>())
        m_subscriptions.push_back(refresher->Include(m_grid));
    for (const auto& filter : TPluginServices::Instance().All<IFilter>())
        if (IsShared(*filter))
            m_subscriptions.push_back(filter->AddListener(this));
}

TFilmPreview::~TFilmPreview()
{
    // The subscriptions go first, so that ending the views below can't call back into a half
    // destroyed preview. The grid lets go of its pictures before their views end.
    m_subscriptions.clear();
    m_grid->ClearAll();
    for (const PrintFields* views : {&m_views, &m_fields})
        for (const auto& view : *views)
            if (view)
                view->InitDestroy();
}

void TFilmPreview::SetViews(PrintFields views)
{
    m_views = std::move(views);
    MakeFields();
    ShowPage(0);
    // Gives the keys something to work on: removing, stepping sideways and sharing settings do
    // nothing unless the active area belongs to this grid.
    if (IViewPort* const first = m_grid->GetSeriesArea(0)->GetViewPort(0)) {
        GetGUIManager()->SetActiveViewPort(first);
        first->SetFocus();
    }
}

void TFilmPreview::SetDisplayFormat(const QString& format)
{
    if (format == m_format)
        return;
    m_format = format;
    // The grid must have its new areas before the other steps, since the field count is read from
    // it and PlaceGrid sets the resolution of each area.
    m_grid->SetDisplayFormat(format);
    PlaceGrid();
    MakeFields();
    ShowPage(0);
}

void TFilmPreview::SetPage(const PrintPage& page)
{
    m_paper = page;
    PlaceGrid();
}

void TFilmPreview::SetDrawings(const PrintDrawings& drawings)
{
    const bool hadScouts = std::exchange(m_drawings, drawings).scoutLines;
    // Scout lines change which image stands in which field, so the pages are formed anew and shown
    // from the first. The other drawings just switch settings, and the user stays on the page.
    if (hadScouts != drawings.scoutLines) {
        MakeFields();
        ShowPage(0);
    } else
        ApplyDrawings();
}

void TFilmPreview::SetReversed(bool isReversed)
{
    if (std::exchange(m_isReversed, isReversed) != isReversed)
        ShowPage(m_page);
}

void TFilmPreview::ShowWholeImages()
{
    for (const auto& view : m_fields)
        if (view)
            GetLTransformFilter()->ResetTransform(*view);
}

int TFilmPreview::GetFieldCount() const
{
    return m_grid->GetSeriesAreaCount();
}

void TFilmPreview::ShowPage(int page)
{
    // Callers may ask for any page: of three pages, -1 gives 0 and 7 gives 2. The inner maximum
    // keeps the upper bound from falling below 0 when there are no pages.
    m_page = std::clamp(page, 0, std::max(0, GetPageCount() - 1));
    const int first = m_page * GetFieldCount();
    for (int i = 0; i < GetFieldCount(); ++i) {
        const int place = first + i;
        const auto view = place < static_cast<int>(m_fields.size()) ? m_fields[place] : nullptr;
        TSeriesArea* const area = m_grid->GetAreas()[i];
        area->ShowPictures(view ? std::make_shared<TFieldPicture>(view, *this) : nullptr);
        // Qt deletes the former effect of the area when another or none is set, so turning pages
        // doesn't pile them up.
        area->setGraphicsEffect(view && m_isReversed ? new TReversal(area) : nullptr);
    }
    Q_EMIT PageChanged();
}

void TFilmPreview::RemoveActive()
{
    const auto active = GetActive();
    const auto place = std::ranges::find(m_views, active);
    // A copied scout isn't among m_views, so it can't be removed here.
    if (!active || place == m_views.end())
        return;
    m_views.erase(place);
    MakeFields();
    // If the last page has vanished, ShowPage falls back to the one before it: five views in four
    // fields, shown at page 1, become four views at page 0. The removed view ends only after no
    // field shows it.
    ShowPage(m_page);
    active->InitDestroy();
}

void TFilmPreview::ResetZoom()
{
    if (const auto active = GetActive())
        GetLTransformFilter()->ResetTransform(*active);
}

void TFilmPreview::resizeEvent(QResizeEvent*)
{
    PlaceGrid();
}

// The wheel turns the pages also where there is no image.
void TFilmPreview::wheelEvent(QWheelEvent* event)
{
    constexpr int kNotch = 120;
    m_wheelDelta += event->angleDelta().y();
    // Fine wheels send less than a notch at a time, so the parts are summed: three events of 50
    // make 150, which turns one page back and keeps 30 for later.
    if (const int notches = m_wheelDelta / kNotch)
        ShowPage(m_page - notches);
    m_wheelDelta %= kNotch;
    event->accept();
}

// The keys take the place of what an image in a viewer window does with them.
void TFilmPreview::AddKeysTo(QWidget& place)
{
    const std::pair<Qt::Key, std::function<void()>> keys[] = {
        {Qt::Key_PageUp, [this] { ShowPage(m_page - 1); }}, {Qt::Key_Up, [this] { ShowPage(m_page - 1); }},
        {Qt::Key_PageDown, [this] { ShowPage(m_page + 1); }},
        {Qt::Key_Down, [this] { ShowPage(m_page + 1); }}, {Qt::Key_Home, [this] { ShowPage(0); }},
        {Qt::Key_End, [this] { ShowPage(GetPageCount() - 1); }}, {Qt::Key_Left, [this] { ActivateNext(-1); }},
        {Qt::Key_Right, [this] { ActivateNext(1); }}, {Qt::Key_Delete, [this] { RemoveActive(); }}};
    // Each shortcut belongs to the given widget and works while the focus is in it or its
    // children. The function is copied into the connection, because the array ends with this
    // method.
    for (const auto& [key, run] : keys)
        connect(new QShortcut(key, &place, nullptr, nullptr, Qt::WidgetWithChildrenShortcut),
            &QShortcut::activated, this, [run] { Guarded(run); });
}

void TFilmPreview::FilterChanged(const std::shared_ptr<IFilterSetting>& setting)
{
    const auto active = GetActive();
    // Goes on only for a setting that the active image itself uses, and ignores notices that
    // arrive while settings are being passed on, which could otherwise go round in circles.
    if (m_isSharing || !setting || !active
        || active->FindFilterSetting(setting->GetFilter().GetFilterID()) != setting)
        return;
    const QScopedValueRollback busy(m_isSharing, true);
    const QString series = active->GetDataItem()->GetSeriesInstanceUID();
    // Covers the fields of every page, not just the visible one, and copies of scouts too. The set
    // also reduces the empty fields to a single null.
    for (const auto& view : std::set(m_fields.begin(), m_fields.end()))
        if (view && view != active && view->GetDataItem()->GetSeriesInstanceUID() == series)
            view->GetFilterSettings().PutSetting(setting);
}

void TFilmPreview::MakeFields()
{
    const int count = GetFieldCount();
    // Pages with scouts need two fields at least, so a film with a single field is laid out
    // without them.
    const bool hasScouts = m_drawings.scoutLines && count > 1;
    m_fields = hasScouts ? MakePages(FindCorrespondences(m_views), count) : MakePages(m_views, count);
    // A scout stands on several pages, each time with other lines, so each page needs a copy.
    std::set<std::shared_ptr<IViewItem>> known;
    // The first appearance keeps the original view and each later one becomes a copy. The drawings
    // and lines are set after this step, so that the copies get them as well.
    for (auto& view : m_fields)
        if (view && !known.insert(view).second)
            view = TViewItemCloner::CloneViewItem(view);
    ApplyDrawings();
    UpdateScoutLines();
}

void TFilmPreview::UpdateScoutLines()
{
    const auto filter = FindFilter<TScoutFilter>();
    const int count = GetFieldCount();
    for (int i = 0; filter && i < static_cast<int>(m_fields.size()); ++i) {
        if (!m_fields[i])
            continue;
        std::vector<CuttingSlice> slices;
        // MakePages puts a scout at the first field of a page, and it gets the lines of the other
        // images on that page. Other fields are given an empty list, which replaces lines from a
        // former layout.
        if (m_drawings.scoutLines && i % count == 0)
            for (int other = i + 1; other < i + count; ++other)
                if (const SliceFrame slice = SliceOf(m_fields[other]); slice.image)
                    slices.push_back({slice});
        ShowScoutLines(filter, *m_fields[i],
            slices.empty() ? std::vector<ScoutLine>() : MakeScoutLines(SliceOf(m_fields[i]), slices));
    }
}

void TFilmPreview::ApplyDrawings() const
{
    for (const auto& view : m_fields) {
        if (!view)
            continue;
        SetActive(*view, filterid::Annotation, m_drawings.annotations);
        SetActive(*view, filterid::ImageOverlay, m_drawings.overlays);
        const auto measurements = FindMeasurements(*view);
        // The two flags are opposites, so equal values mean that the setting is out of date: with
        // measurements wanted and onlyMarkers still true, it becomes false.
        if (measurements && measurements->GetValues().onlyMarkers == m_drawings.measurements)
            EditValues(*measurements, nullptr,
                [&](MeasurementValues& values) { values.onlyMarkers = !m_drawings.measurements; });
    }
}

void TFilmPreview::PlaceGrid()
{
    const QSize size = m_paper.size.scaled(QSizeF(width(), height()), Qt::KeepAspectRatio).toSize();
    // Letters keep their proportion to the paper. A page 3000 pixels wide at 300 dots an inch with
    // four fields has a letter resolution of 231; if that is above kMonitorDPI and the page is
    // shown 600 pixels wide, the areas get 46.
    const int printed = std::max(GetLetterResolution(m_paper, GetFieldCount()), kMonitorDPI);
    const int shown = std::max(1, qRound(printed * size.width() / m_paper.size.width()));
    for (TSeriesArea* area : m_grid->GetAreas())
        area->SetDPI(shown);
    m_grid->setGeometry(
        (width() - size.width()) / 2, (height() - size.height()) / 2, size.width(), size.height());
}

void TFilmPreview::ActivateNext(int step)
{
    const ISeriesArea* const active = GetGUIManager()->GetActiveSeriesArea();
    if (!active || active->GetSeriesGrid() != m_grid)
        return;
    // Stops at the ends of the grid and doesn't turn the page.
    if (const ISeriesArea* const next = m_grid->GetSeriesArea(active->GetIndex() + step)) {
        GetGUIManager()->SetActiveViewPort(next->GetViewPort(0));
        next->GetViewPort(0)->SetFocus();
    }
}

std::shared_ptr<IViewItem> TFilmPreview::GetActive() const
{
    const auto gui = GetGUIManager();
    const ISeriesArea* const area = gui->GetActiveSeriesArea();
    // The active area is that of the whole program and may lie in another window, whose image must
    // not be touched from here.
    return area && area->GetSeriesGrid() == m_grid ? gui->GetActiveViewItem() : nullptr;
}
