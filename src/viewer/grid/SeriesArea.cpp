/*
 * Shows a run of consecutive views in a grid of viewports: those of the connected series, or
 * pictures that stand in for them for a while. m_position is the index of the view in the first
 * tile, and Rebuild gives each viewport the view at m_position plus its own index. Scrolling
 * rebuilds at once, while changes of the series often wait for the event loop. New tiles come back
 * from the layout through TilesChanged, which adds or removes viewports and keeps the active view
 * on the screen.
 */
#include "viewer/grid/SeriesArea.h"

#include "data/container/LoadActions.h"
#include "data/container/PatientTree.h"
#include "filters/interaction/FilterAdapter.h"
#include "filters/measurements/LabelEditor.h"
#include "filters/measurements/MeasurementTool.h"
#include "foundation/services/Guarded.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataContainer.h"
#include "interfaces/DataItem.h"
#include "viewer/grid/Colours.h"
#include "viewer/grid/FullScreen.h"
#include "viewer/grid/ViewPort.h"
#include "viewer/stack/Prefetch.h"
#include "viewer/stack/ScrollSync.h"

#include <QElapsedTimer>
#include <QPainter>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QTimer>

namespace {

constexpr int kReleaseInterval = 3000; // milliseconds

// Narrow and without buttons: it lies beside images.
const char kScrollBarStyle[] = "QScrollBar { background: #101010; border: none; width: 10px; }"
                               "QScrollBar::handle { background: #3C414C; border-radius: 3px; margin: 2px;"
                               " min-height: 24px; }"
                               "QScrollBar::handle:hover { background: #5F6A87; }"
                               "QScrollBar::add-line, QScrollBar::sub-line { height: 0; }"
                               "QScrollBar::add-page, QScrollBar::sub-page { background: none; }";

// Paging through a series leaves many buffers behind; they are given up now and then.
void ReleaseCachedBuffers()
{
    // Shared by all areas, so however many of them rebuild, buffers are released at most once in
    // the interval.
    static QElapsedTimer lastRelease;
    if (lastRelease.isValid() && lastRelease.elapsed() <= kReleaseInterval)
        return;
    if (const auto allocator = FindService<IBufferAllocator>())
        allocator->ReleaseCachedBuffers();
    lastRelease.start();
}

void SetActiveViewPort(IViewPort* viewPort)
{
    if (const auto gui = FindService<IGUIManager>())
        gui->SetActiveViewPort(viewPort);
}

}

TSeriesArea::TSeriesArea(ISeriesGrid& grid, QWidget* parent)
    : QWidget(parent)
    , m_grid(&grid)
    , m_scrollBar(new QScrollBar(Qt::Vertical, this))
{
    // Qt then doesn't clear the background; paintEvent has to fill the whole rectangle, and does.
    setAttribute(Qt::WA_OpaquePaintEvent);
    m_scrollBar->hide();
    m_scrollBar->setStyleSheet(QLatin1String(kScrollBarStyle));
    m_scrollBar->setFocusPolicy(Qt::NoFocus);
    // UpdateScrollBar blocks this signal while it sets the value, so a move made by the code
    // doesn't come back as one of the user. The value counts rows: row 2 with 3 columns begins at
    // view 6.
    connect(m_scrollBar, &QScrollBar::valueChanged, this, [this](int row) {
        Guarded([&] {
            UserTurnsToImage();
            MoveTogether([&] { SetPosition(row * m_layout.GetColumns()); });
            if (!ActiveViewPort())
                SetActiveViewPort(GetViewPort(0));
        });
    });
    m_layout.SetOnChange([this] { TilesChanged(); });
    // The layout made its first tile before the callback was set, so the first viewport has to be
    // asked for here. Other methods rely on m_viewPorts.front().
    TilesChanged();
}

TSeriesArea::~TSeriesArea()
{
    Detach();
}

void TSeriesArea::Detach()
{
    Stop();
    Clear();
    if (const auto prefetch = FindService<TPrefetch>())
        prefetch->Forget(*this);
    // Clear comes before this because ending the pictures brings back the former tiles. Without
    // the callback, a later resize can't create viewports again.
    m_layout.SetOnChange({});
    while (!m_viewPorts.empty())
        RemoveViewPort();
    m_grid = nullptr;
}

IViewPort* TSeriesArea::GetViewPort(int index) const
{
    return index >= 0 && index < GetViewPortCount() ? m_viewPorts[index] : nullptr;
}

// The GUI manager knows one active viewport for all areas; the result is null when it belongs to
// another one.
IViewPort* TSeriesArea::ActiveViewPort() const
{
    const auto gui = FindService<IGUIManager>();
    IViewPort* active = gui ? gui->GetActiveViewPort() : nullptr;
    return active && active->GetSeriesArea() == this ? active : nullptr;
}

TViewsList::Items TSeriesArea::GetImages() const
{
    return m_connection ? m_connection->GetViews().GetReadAccess() : TViewsList::Items();
}

TViewsList::Items TSeriesArea::GetViewList() const
{
    return m_pictures ? TViewsList::Items(m_pictures->GetViews()) : GetImages();
}

int TSeriesArea::IndexOf(const IViewItem* view) const
{
    const auto views = GetViewList();
    const auto found = std::ranges::find(views, view, &std::shared_ptr<IViewItem>::get);
    return found == views.end() ? -1 : static_cast<int>(found - views.begin());
}

int TSeriesArea::GetPosition() const
{
    // While pictures are shown, m_position counts pictures. The place in the series is then found
    // from the view that stood first, and is 0 when that view is gone.
    if (!m_pictures)
        return m_position;
    const auto images = GetImages();
    const auto first = std::ranges::find(images, m_formerPlace.first.lock());
    return first == images.end() ? 0 : static_cast<int>(first - images.begin());
}

std::shared_ptr<IViewItem> TSeriesArea::GetCurrentView() const
{
    const IViewPort* active = ActiveViewPort();
    // An active viewport without a view counts for nothing here, and the first one is asked
    // instead.
    if (!active || !active->GetViewItem())
        active = GetViewPort(0);
    return active && !m_pictures ? active->GetViewItem() : nullptr;
}

std::vector<std::shared_ptr<IViewItem>> TSeriesArea::GetViews() const
{
    const auto views = GetViewList();
    return {views.begin(), views.end()};
}

void TSeriesArea::AttachConnection(const std::shared_ptr<ISeries2SAConnection>& connection)
{
    Stop();
    m_connection = connection; // first: else the former series would come back for a moment
    // Tiles set with SetLayout while pictures were shown replace the remembered ones, so that
    // EndPictures doesn't undo the choice.
    if (m_areTilesChosen)
        m_formerPlace.tiles = GetTiles(); // the tiles may be meant for the new series
    EndPictures();
    m_selectionAnchor = 0;
    ForgetExcess();
    SetPosition(0);
}

void TSeriesArea::ViewAdded(int index)
{
    if (m_pictures)
        return m_pictures->ImagesAdded();
    // An image that comes late doesn't push away the one that the user has paged to or works on.
    if (m_layout.GetColumns() == 1) {
        // The new image is already in the list. If the user works on image 0 and one comes before
        // it, the shown index is 1 and the position follows; at position 5, an image added at 3
        // moves it to 6. With several columns this would break the rule that the position begins a
        // row. An empty viewport gives index -1 and is left alone.
        const auto shown = m_viewPorts.front()->GetViewItem();
        const int shownIndex = IndexOf(shown.get());
        if (m_position == 0 && shownIndex > 0 && IsInHand(*shown))
            m_position = shownIndex;
        else if (m_position > 0 && index <= m_position)
            ++m_position;
    }
    UpdateScrollBar();
    // An image behind the last tile changes the scroll bar at most, so nothing is rebuilt.
    if (index < m_position + GetViewPortCount())
        RebuildSoon();
}

void TSeriesArea::ViewRemoved(int index)
{
    const auto series = m_connection ? m_connection->GetSeries() : nullptr;
    if (series && IsEmpty())
        series->Disconnect(this);
    if (m_pictures)
        return;
    if (index < m_position && m_layout.GetColumns() == 1)
        --m_position; // the shown image stays
    UpdateScrollBar();
    RebuildSoon(); // also for images out of sight: other series may show where they lie
}

// The active view stays on the screen, and active. When it went, the area keeps its place in the series.
void TSeriesArea::ViewsChanged()
{
    const auto series = m_connection ? m_connection->GetSeries() : nullptr;
    if (series && IsEmpty())
        series->Disconnect(this);
    if (m_pictures)
        return;
    const IViewPort* active = ActiveViewPort();
    const int view = active ? IndexOf(active->GetViewItem().get()) : -1;
    m_position = PositionFor(view >= 0 ? view : m_position);
    UpdateScrollBar();
    // With no active view left the rebuild can wait. Otherwise it must happen now, so that the
    // viewport made active below already holds the view.
    if (view < 0)
        return RebuildSoon();
    Rebuild();
    SetActiveViewPort(GetViewPort(view - m_position));
}

void TSeriesArea::ViewsCleared()
{
    UpdateScrollBar();
    RebuildSoon();
}

void TSeriesArea::RebuildSoon()
{
    // Many changes in a row lead to one rebuild. A direct Rebuild in between clears the flag, and
    // the queued call then does nothing.
    if (std::exchange(m_rebuildIsDue, true))
        return;
    QTimer::singleShot(0, this, [this] {
        if (m_rebuildIsDue)
            Guarded([this] { Rebuild(); });
    });
}

void TSeriesArea::Rebuild()
{
    m_rebuildIsDue = false;
    if (m_viewPorts.empty())
        return;
    ReleaseCachedBuffers();
    if (IsLocked())
        return;

    const auto views = GetViewList();
    // The series became shorter than the place shown, so the area goes back to its start.
    if (m_position > 0 && m_position >= views.Count()) {
        m_position = 0;
        UpdateScrollBar();
    }
    std::vector<std::shared_ptr<IViewItem>> former;
    for (TViewPort* viewPort : m_viewPorts) {
        const int index = m_position + viewPort->GetIndex();
        const auto view = index < views.Count() ? views[index] : nullptr;
        former.push_back(viewPort->GetViewItem());
        if (viewPort->underMouse() && view != former.back())
            ShowDensity({}); // it was that of the former image
        viewPort->SetViewItem(view);
    }
    // Only after all viewports have their new views is it clear which former ones are shown
    // nowhere. A view that merely moved to another tile has a viewport again and keeps its
    // buffers.
    for (const auto& view : former)
        if (view && !view->GetViewPort())
            view->ReleaseBuffers();
    if (const auto gui = FindService<IGUIManager>())
        gui->NotifyViewsChanged(*this);
    FetchAround();
}

void TSeriesArea::FetchAround()
{
    if (m_pictures)
        return;
    if (const auto prefetch = FindService<TPrefetch>())
        prefetch->FetchAround(*this);
}

void TSeriesArea::Unlock()
{
    if (!IsLocked())
        throw Exception(QStringLiteral("Unlock without Lock."));
    // Locks nest. Rebuild does nothing while one is held, so the last Unlock makes up for it, even
    // if nobody asked.
    if (--m_lockCount == 0)
        Rebuild();
}

void TSeriesArea::ShowPictures(std::shared_ptr<IAreaPictures> pictures, QSize tiles)
{
    // Earlier pictures end first, so that the place remembered below is one in the series and not
    // among those pictures. Null just ends them.
    EndPictures();
    if (!pictures)
        return;
    Stop();
    const IViewPort* active = ActiveViewPort();
    const bool isActive = active != nullptr;
    m_formerPlace = {GetTiles(), m_viewPorts.front()->GetViewItem(),
        active ? active->GetViewItem() : std::weak_ptr<IViewItem>()};
    m_pictures = std::move(pictures);
    for (const auto& view : m_pictures->GetViews())
        view->SetOwner(this);
    m_layout.SetGrid(tiles.width(), tiles.height());
    m_areTilesChosen = false;
    // Needed although SetGrid may have rebuilt already: with an unchanged grid it calls nobody,
    // and the pictures wouldn't appear.
    SetPosition(0);
    if (isActive)
        SetActiveViewPort(GetViewPort(0));
}

void TSeriesArea::EndPictures()
{
    // Taken out first, so that everything below, IndexOf included, sees the images of the series
    // again.
    const auto pictures = std::exchange(m_pictures, nullptr);
    if (!pictures)
        return;
    for (const auto& view : pictures->GetViews())
        view->SetOwner(nullptr);
    pictures->End();
    const bool isActive = ActiveViewPort() != nullptr;
    m_selectionAnchor = 0;
    m_layout.SetGrid(m_formerPlace.tiles.width(), m_formerPlace.tiles.height());
    SetPosition(std::max(0, IndexOf(m_formerPlace.first.lock().get())));
    // When the active view is gone, IndexOf gives -1 and the difference is negative, as -1 - 4 =
    // -5; the clamp below then picks the first tile.
    const int active = IndexOf(m_formerPlace.active.lock().get()) - m_position;
    if (isActive)
        SetActiveViewPort(GetViewPort(std::clamp(active, 0, GetViewPortCount() - 1)));
}

void TSeriesArea::InvalidateViewPorts()
{
    for (TViewPort* viewPort : m_viewPorts)
        viewPort->Invalidate();
}

void TSeriesArea::ResetViewBuffers()
{
    for (const auto& view : GetViewList())
        view->Invalidate();
}

void TSeriesArea::Clear()
{
    if (const auto series = m_connection ? m_connection->GetSeries() : nullptr)
        series->Disconnect(this);
    EndPictures();
}

void TSeriesArea::EndText()
{
    if (std::ranges::any_of(GetViewList(), [](const auto& view) { return IsInHand(*view); }))
        TLabelEditor::EndAll();
}

// Tiles

void TSeriesArea::SetLayout(int columns, int rows)
{
    m_areTilesChosen = true;
    m_layout.SetGrid(columns, rows);
}

void TSeriesArea::resizeEvent(QResizeEvent*)
{
    Guarded([this] { PlaceTiles(); });
}

void TSeriesArea::PlaceTiles()
{
    QRect bounds = rect();
    // isHidden() and not isVisible(): before the window is shown nothing is visible, yet the bar
    // must already get its place. In an area 500 wide, a bar of 10 lies at 490 and the tiles share
    // the other 490.
    if (!m_scrollBar->isHidden()) {
        const int width = m_scrollBar->sizeHint().width();
        m_scrollBar->setGeometry(bounds.right() + 1 - width, 0, width, bounds.height());
        bounds.setWidth(bounds.width() - width);
    }
    m_layout.SetTileState(*this, bounds);
}

void TSeriesArea::TilesChanged()
{
    // The position must begin a row. Going from 2 columns and 3 rows to 3 and 2 keeps 6 tiles, but
    // position 4 is no longer a multiple of the columns and has to be found anew; position 6 can
    // stay.
    if (m_layout.GetTileCount() != GetViewPortCount() || m_position % m_layout.GetColumns() != 0)
        ChangeViewPorts();
    else
        UpdateScrollBar(); // the same tiles may stand in other rows
    // A viewport with another parent is out of the area for now; TakeBack gives it its tile when
    // it returns.
    for (TViewPort* viewPort : m_viewPorts)
        if (viewPort->parentWidget() == this)
            viewPort->setGeometry(m_layout.GetTiles()[viewPort->GetIndex()]);
    update(); // paints the gaps between the tiles
}

void TSeriesArea::TakeBack(TViewPort& viewPort)
{
    viewPort.setParent(this);
    // A viewport about to be removed may have an index beyond the tiles that are left, so it
    // borrows the last one.
    viewPort.setGeometry(m_layout.GetTiles()[std::min(viewPort.GetIndex(), m_layout.GetTileCount() - 1)]);
    viewPort.show();
    viewPort.setFocus();
}

int TSeriesArea::PositionFor(int view) const
{
    // Gives the start of the view's row, but no further than the last full screen. With 20 views
    // in 4 columns and 2 rows, 3 rows are hidden: view 7 gives 0, view 9 gives 8, view 19 gives
    // 12. The number of viewports must already fit the layout.
    const int columns = m_layout.GetColumns();
    return view < GetViewPortCount() ? 0 : std::min(view / columns, HiddenRows()) * columns;
}

// The view that the user works on stays on the screen, and active.
void TSeriesArea::ChangeViewPorts()
{
    const IViewPort* active = ActiveViewPort();
    // Remembered as an index in the list, because removing the active viewport below leaves none
    // active.
    const int activeView = active ? m_position + active->GetIndex() : -1;
    Stop();
    while (GetViewPortCount() > m_layout.GetTileCount())
        RemoveViewPort();
    while (GetViewPortCount() < m_layout.GetTileCount())
        AddViewPort();

    m_position = PositionFor(activeView >= 0 && activeView < GetViewCount() ? activeView : m_position);
    UpdateScrollBar();
    Rebuild();

    const auto gui = FindService<IGUIManager>();
    if (!gui)
        return;
    // An area that wasn't active becomes so only when no viewport has that role; it doesn't take
    // it from another area.
    if (activeView >= 0)
        gui->SetActiveViewPort(GetViewPort(std::min(activeView - m_position, GetViewPortCount() - 1)));
    else if (!gui->GetActiveViewPort())
        gui->SetActiveViewPort(GetViewPort(0));
}

void TSeriesArea::SetDPI(int dpi)
{
    m_dpi = dpi;
    for (TViewPort* viewPort : m_viewPorts)
        viewPort->SetDPI(dpi);
}

void TSeriesArea::AddViewPort()
{
    auto* viewPort = new TViewPort(*this, GetViewPortCount(), this);
    viewPort->SetDPI(m_dpi);
    m_viewPorts.push_back(viewPort);
    viewPort->SendInputTo(this, UserEventKind::All);
    if (const auto gui = FindService<IGUIManager>())
        viewPort->SendInputTo(gui.get(), UserEventKind::MouseButtons);
    if (const auto tools = FindService<TFilterAdapter>())
        viewPort->SendInputTo(tools.get(), UserEventKind::All);
    viewPort->show();
}

// The viewport may be handling an event right now, so it is deleted later.
void TSeriesArea::RemoveViewPort()
{
    TViewPort* const viewPort = m_viewPorts.back();
    // Off the list first, so that whatever the next calls set off no longer finds it in this area.
    m_viewPorts.pop_back();
    TFullScreen::GiveBack(*viewPort);
    if (viewPort->GetActive())
        SetActiveViewPort(nullptr);
    viewPort->Detach();
    viewPort->clearFocus(); // else hiding it would lead the keys to the next area
    viewPort->hide();
    viewPort->deleteLater();
}

void TSeriesArea::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    m_layout.PaintSeparators(painter, rect(), kTileSeparator);
}

// Scrolling

void TSeriesArea::SetPosition(int position)
{
    // Not checked here: callers pass the start of a row, or a place that Rebuild resets to 0 when
    // it lies behind the end.
    m_position = position;
    UpdateScrollBar();
    Rebuild();
}

int TSeriesArea::HiddenRows() const
{
    const int columns = m_layout.GetColumns();
    // A row that is partly filled counts as one: 10 views in 3 columns are 4 rows, of which 2 are
    // hidden when 2 are shown.
    return std::max(0, (GetViewCount() + columns - 1) / columns - m_layout.GetRows());
}

void TSeriesArea::UpdateScrollBar()
{
    const int hiddenRows = HiddenRows();
    {
        const QSignalBlocker blocker(m_scrollBar);
        m_scrollBar->setRange(0, hiddenRows);
        m_scrollBar->setPageStep(m_layout.GetRows());
        m_scrollBar->setValue(m_position / m_layout.GetColumns());
    }
    // True when the bar is hidden but needed, or shown but not needed. Its width goes to or comes
    // from the tiles, so they are placed again; that may lead back here, where the bar is then
    // right and the circle ends.
    if (m_scrollBar->isHidden() == (hiddenRows > 0)) {
        m_scrollBar->setVisible(hiddenRows > 0);
        PlaceTiles();
    }
}

void TSeriesArea::ScrollBy(int rows)
{
    const int columns = m_layout.GetColumns();
    const int row = std::clamp(m_position / columns + rows, 0, HiddenRows());
    if (row * columns != m_position)
        SetPosition(row * columns);
}

void TSeriesArea::ShowFrame(IViewItem& film, int frame)
{
    film.SetFrameIndex(frame);
    ShowDensity({});
    if (IViewPort* viewPort = film.GetViewPort()) {
        viewPort->Invalidate();
        if (film.IsViewPortActive())
            SetActiveViewPort(viewPort); // tells of the new frame
        else if (const auto gui = FindService<IGUIManager>())
            gui->NotifyViewsChanged(*this);
    }
    FetchAround();
}

// Series that scroll together follow by as many images as this one really went.
void TSeriesArea::MoveTogether(const std::function<void()>& move)
{
    // Restored at the end, also when the move throws.
    const QScopedValueRollback stepping(m_isStepping, true);
    const TStack from(*this);
    move();
    // The distance is measured, not taken from the request: going from 95 to 99, the last image,
    // moves the others by 4 even if 10 were asked for. When the move led to another stack, the
    // indices can't be compared and nobody follows.
    if (const TStack to(*this); to.IsSameAs(from))
        ScrollOthers(*this, to.GetIndex() - from.GetIndex());
}

void TSeriesArea::MoveThroughStack(int images, bool wraps)
{
    const TStack stack(*this);
    const int count = stack.GetCount();
    const int target = stack.GetIndex() + images;
    // The remainder of a negative number is negative in C++, so the count is added once more: -3
    // of 10 images becomes 7. The check of the count also prevents a division by zero.
    if (count > 0)
        MoveToImage(wraps ? (target % count + count) % count : target);
}

void TSeriesArea::MoveToImage(int index)
{
    MoveTogether([&] { TStack(*this).GoTo(index); });
}

void TSeriesArea::FollowBy(int images)
{
    const TStack stack(*this);
    if (!IsSingleTile() && !stack.IsFilm()) { // by whole rows of tiles
        const int columns = m_layout.GetColumns();
        // What doesn't fill a row is kept in m_excess. With 3 columns at position 6, 2 images give
        // target 8, no scrolling and an excess of 2; 2 more give target 10, one row down to
        // position 9 and an excess of 1.
        const int target = m_position + m_excess + images;
        ScrollBy(target / columns - m_position / columns);
        m_excess = target - m_position;
        return;
    }
    const int target = stack.GetIndex() + m_excess + images;
    stack.GoTo(target);
    // What goes beyond the end is remembered, so that the series fall back into step. At 8 of 10
    // images, 4 more stop at 9 with an excess of 3; 4 back then lead to 8 again, not to 5.
    m_excess = target - std::clamp(target, 0, std::max(0, stack.GetCount() - 1));
}

void TSeriesArea::ShowView(int index)
{
    if (m_rebuildIsDue) // the view may have come just now
        Rebuild();
    ScrollToIndex(index);
    // Worked out after scrolling, which may have changed m_position. An index outside the list
    // leaves the active viewport as it is.
    if (IViewPort* viewPort =
            index >= 0 && index < GetViewCount() ? GetViewPort(index - m_position) : nullptr) {
        SetActiveViewPort(viewPort);
        viewPort->SetFocus();
    }
}

void TSeriesArea::ScrollToIndex(int index)
{
    if (index < 0 || index >= GetViewCount())
        return;
    const int columns = m_layout.GetColumns();
    const int row = index / columns;
    const int firstRow = m_position / columns;
    const int lastRow = firstRow + m_layout.GetRows() - 1;
    // Scrolls no further than needed. With rows 1 and 2 on the screen, row 4 makes row 3 the
    // first, so that it appears at the bottom; a row above becomes the first itself.
    if (row < firstRow)
        SetPosition(row * columns);
    else if (row > lastRow)
        SetPosition((firstRow + row - lastRow) * columns);

    if (ActiveViewPort())
        SetActiveViewPort(GetViewPort(index - m_position));
}

// Goes from the active view to another one; at the ends of the series to the last one there is.
void TSeriesArea::StepActive(int views)
{
    const IViewPort* active = ActiveViewPort();
    // Without an active viewport here, counting begins at the first tile. In an empty area the
    // target is 0, which ShowView ignores.
    const int current = m_position + (active ? active->GetIndex() : 0);
    ShowView(std::clamp(current + views, 0, std::max(0, GetViewCount() - 1)));
}
