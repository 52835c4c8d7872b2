/*
 * Gathers filter changes in one throttle, whose callback walks the tiles of all viewer windows and
 * of the included grids and invalidates the viewports whose view is out of date. Initialize
 * subscribes to the filters, and nothing is heard before it.
 */
#include "viewer/views/ViewRefresher.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/ViewItem.h"

namespace {

void PaintOutdated(const ISeriesGrid& grid)
{
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i) {
        const ISeriesArea& area = *grid.GetSeriesArea(i);
        for (int tile = 0; tile < area.GetViewPortCount(); ++tile) {
            IViewPort* const viewPort = area.GetViewPort(tile);
            const auto view = viewPort->GetViewItem();
            if (view && !view->IsUpToDate())
                viewPort->Invalidate();
        }
    }
}

}

TViewRefresher::TViewRefresher()
    : m_refresh([this] { PaintOutdatedViews(); })
{
}

void TViewRefresher::PaintOutdatedViews() const
{
    const auto windows = FindService<IViewerWindows>();
    for (int i = 0; windows && i < windows->GetCount(); ++i)
        PaintOutdated(windows->GetWindow(i)->GetSeriesGrid());
    m_grids.Notify(PaintOutdated);
}

void TViewRefresher::Initialize()
{
    for (const auto& filter : TPluginServices::Instance().All<IFilter>())
        m_filters.push_back(filter->AddListener(this));
}

void TViewRefresher::Finalize()
{
    // Subscriptions go first: a change heard after Cancel would request another run.
    m_filters.clear();
    m_refresh.Cancel();
}
