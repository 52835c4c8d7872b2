#include "viewer/views/ViewRefresher.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

namespace {

void PaintOutdated(const ISeriesArea& area)
{
    for (int i = 0; i < area.GetViewPortCount(); ++i) {
        IViewPort* const viewPort = area.GetViewPort(i);
        const auto view = viewPort->GetViewItem();
        if (view && !view->IsUpToDate())
            viewPort->Invalidate();
    }
}

void PaintOutdatedViews()
{
    const auto windows = FindService<IViewerWindows>();
    for (int w = 0; windows && w < windows->GetCount(); ++w) {
        const ISeriesGrid& grid = windows->GetWindow(w)->GetSeriesGrid();
        for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
            PaintOutdated(*grid.GetSeriesArea(i));
    }
}

}

TViewRefresher::TViewRefresher()
    : m_refresh(PaintOutdatedViews)
{
}

void TViewRefresher::Initialize()
{
    for (const auto& filter : TPluginServices::Instance().All<IFilter>())
        m_filters.push_back(filter->AddListener(this));
}

void TViewRefresher::Finalize()
{
    m_filters.clear();
    m_refresh.Cancel();
}
