/*
 * Keeps as many series areas as the current layout has tiles and places them there. The tiles come
 * from m_layout or, once a display format is set, from m_film; both report changes to
 * RearrangeSeriesAreas, which removes, numbers, adds and places the areas in this order. Which
 * area is active is asked of the GUI manager each time and not stored here, so it has to be asked
 * before an area leaves m_areas.
 */
#include "viewer/grid/SeriesGrid.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "frame/config/viewer/HangingProtocolConfig.h"
#include "interfaces/GUIManager.h"
#include "interfaces/ViewItem.h"
#include "viewer/grid/Colours.h"
#include "viewer/grid/SeriesArea.h"

#include <QPainter>
#include <QScopedValueRollback>

namespace {

// The index of the area that the user works in; -1 when he works elsewhere.
int IndexOfActive(const std::vector<TSeriesArea*>& areas)
{
    const auto gui = FindService<IGUIManager>();
    const ISeriesArea* active = gui ? gui->GetActiveSeriesArea() : nullptr;
    // The projection compares the areas as ISeriesArea pointers, the type that the GUI manager
    // gives. Without an active area the null pointer matches none.
    const auto found =
        std::ranges::find(areas, active, [](TSeriesArea* area) -> const ISeriesArea* { return area; });
    return found == areas.end() ? -1 : static_cast<int>(found - areas.begin());
}

void Activate(const ISeriesArea& area)
{
    if (const auto gui = FindService<IGUIManager>())
        gui->SetActiveViewPort(area.GetViewPort(0));
}

}

TSeriesGrid::TSeriesGrid(IViewerWindow* owner, QWidget* parent)
    : QWidget(parent)
    , m_owner(owner)
{
    setAttribute(Qt::WA_OpaquePaintEvent);
    // Set before the first SetLayout, so that a change of the layout can already create the areas.
    m_layout.SetOnChange([this] { RearrangeSeriesAreas(); });
    const auto protocol = HangingProtocolConfig().GetDefaultProtocol();
    if (protocol)
        TSeriesGrid::SetLayout(protocol->seriesAreaColumns, protocol->seriesAreaRows);
    else
        TSeriesGrid::SetLayout(2, 2);
    // Makes the areas whether or not SetLayout has called back; when they are there already, they
    // are only numbered and placed again.
    RearrangeSeriesAreas();
}

TSeriesGrid::~TSeriesGrid()
{
    // The areas are child widgets, which QWidget deletes only after the members of this class are
    // gone. They let go of their series while the grid is still whole.
    for (TSeriesArea* area : m_areas)
        area->Detach();
}

ISeriesArea* TSeriesGrid::GetSeriesArea(int index) const
{
    return index >= 0 && index < GetSeriesAreaCount() ? m_areas[index] : nullptr;
}

ISeriesArea* TSeriesGrid::GetFirstEmptySeriesArea() const
{
    const auto found = std::ranges::find_if(m_areas, &TSeriesArea::IsEmpty);
    return found == m_areas.end() ? nullptr : *found;
}

void TSeriesGrid::SetLayout(int columns, int rows)
{
    m_layout.SetGrid(std::min(columns, kMostColumns), std::min(rows, kMostColumns));
    const auto gui = FindService<IGUIManager>();
    if (gui && !m_areas.empty())
        gui->NotifyViewsChanged(*m_areas.front()); // panels show how the window is divided
}

void TSeriesGrid::SetDisplayFormat(const QString& format)
{
    if (!m_film) {
        m_film = std::make_unique<TPrintLayout>();
        // The size comes before the callback, so setting it doesn't rearrange the areas for a film
        // that has no format yet.
        m_film->SetTileRect(rect());
        m_film->SetOnChange([this] { RearrangeSeriesAreas(); });
    }
    m_film->SetDisplayFormat(format);
}

const TLayout& TSeriesGrid::GetTileLayout() const
{
    if (m_film)
        return *m_film;
    return m_layout;
}

void TSeriesGrid::ClearAll()
{
    for (TSeriesArea* area : m_areas)
        area->Clear();
}

void TSeriesGrid::FocusNextSeriesArea(bool forward)
{
    const int count = GetSeriesAreaCount();
    // A step back is count - 1 forward, which keeps the remainder from being negative: with 4
    // areas, 0 goes to (0 + 3) % 4 = 3. When no area is active, counting starts at the first.
    const int step = forward ? 1 : count - 1;
    const TSeriesArea& next = *m_areas[(std::max(0, IndexOfActive(m_areas)) + step) % count];
    Activate(next);
    next.GetViewPort(0)->SetFocus();
}

void TSeriesGrid::resizeEvent(QResizeEvent*)
{
    Guarded([this] {
        if (m_film)
            m_film->SetTileRect(rect());
        else
            m_layout.SetTileState(*this, rect());
    });
}

void TSeriesGrid::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    GetTileLayout().PaintSeparators(painter, rect(), kAreaSeparator);
}

int TSeriesGrid::IndexToKeep() const
{
    // An active area that shows something stays; else the first that does. When all are empty it
    // is the active one, or -1 when that is elsewhere.
    const int active = IndexOfActive(m_areas);
    if (active >= 0 && !m_areas[active]->IsEmpty())
        return active;
    const auto filled = std::ranges::find_if_not(m_areas, &TSeriesArea::IsEmpty);
    return filled == m_areas.end() ? active : static_cast<int>(filled - m_areas.begin());
}

void TSeriesGrid::RearrangeSeriesAreas()
{
    // Removing and activating areas reaches other code, which may change the layout again. A
    // nested run would alter m_areas under the loops below.
    if (m_isRearranging)
        return;
    const QScopedValueRollback busy(m_isRearranging, true);
    const TLayout& layout = GetTileLayout();

    bool activeIsGone = false;
    while (GetSeriesAreaCount() > layout.GetTileCount()) {
        const int last = GetSeriesAreaCount() - 1;
        // Areas go from the end, unless the one to keep is there; then the first goes. From 4
        // areas to 2 with the last one kept, index 0 goes twice and the former 2 and 3 remain. The
        // index to keep is found anew each time, as it shifts with each removal.
        const int index = IndexToKeep() == last ? 0 : last;
        activeIsGone |= index == IndexOfActive(m_areas);
        RemoveSeriesArea(index);
    }
    // Numbered before one is activated, so whoever is told of the new active area finds the right
    // indices.
    for (int i = 0; i < GetSeriesAreaCount(); ++i)
        m_areas[i]->SetIndex(i);
    if (activeIsGone)
        Activate(*m_areas[0]);
    while (GetSeriesAreaCount() < layout.GetTileCount())
        AddSeriesArea();

    for (int i = 0; i < GetSeriesAreaCount(); ++i)
        m_areas[i]->setGeometry(layout.GetTiles()[i]);
    update();
}

// New areas are divided as the one that the user works in.
void TSeriesGrid::AddSeriesArea()
{
    const auto gui = FindService<IGUIManager>();
    // Without an owner the new area keeps its own default tiles, as the active area belongs to
    // some other window.
    const ISeriesArea* active = gui && m_owner ? gui->GetActiveSeriesArea() : nullptr;

    auto* area = new TSeriesArea(*this, this);
    area->SetIndex(GetSeriesAreaCount());
    if (active)
        area->SetLayout(active->GetTiles().width(), active->GetTiles().height());
    m_areas.push_back(area);
    area->show();
}

// The area may be handling an event right now, so it is deleted later.
void TSeriesGrid::RemoveSeriesArea(int index)
{
    TSeriesArea* const area = m_areas[index];
    // Taken out of the list first, so that nothing which Detach sets off finds it here.
    m_areas.erase(m_areas.begin() + index);
    try {
        area->Detach();
    } catch (const std::exception& error) {
        // A failure is only logged, so that the area still disappears and the grid gets its new
        // number of areas.
        LogError(QStringLiteral("TSeriesGrid"), QString::fromUtf8(error.what()));
    }
    area->hide();
    area->deleteLater();
}
