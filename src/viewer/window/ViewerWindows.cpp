/*
 * Holds plain pointers to the open viewer windows, in the order of opening, and answers lookups by
 * position, name or tag. CreateViewerWindow adds a window and RemoveWindow takes its pointer out,
 * so a window must be removed before it is destroyed, or the loops over all windows would reach a
 * dead object. Lookups that find nothing return null.
 */
#include "viewer/window/ViewerWindows.h"

#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"
#include "interfaces/ViewItem.h"
#include "viewer/window/ViewerWindow.h"

std::shared_ptr<IViewItem> FindViewItemBySOPInstanceUID(const QString& uid)
{
    const auto windows = GetViewerWindows();
    for (int w = 0; w < windows->GetCount(); ++w) {
        const ISeriesGrid& grid = windows->GetWindow(w)->GetSeriesGrid();
        for (int a = 0; a < grid.GetSeriesAreaCount(); ++a) {
            const ISeriesArea* area = grid.GetSeriesArea(a);
            for (int i = 0; i < area->GetViewPortCount(); ++i)
                if (const auto view = area->GetViewPort(i)->GetViewItem();
                    view && view->GetDataItem() && view->GetDataItem()->GetSOPInstanceUID() == uid)
                    return view;
        }
    }
    return nullptr;
}

IViewerWindow& TViewerWindows::CreateViewerWindow(std::function<void(IViewerWindow&)> onClose)
{
    // With tags 0 and 2 in use, the loop stops at 1.
    int tag = 0; // the first free one, so that windows find their arrangement again
    while (FindWindowByTag(tag))
        ++tag;
    return *m_windows.emplace_back(new TViewerWindow(tag, std::move(onClose)));
}

void TViewerWindows::RemoveWindow(IViewerWindow& window)
{
    // This drops the pointer and deletes nothing; a window that isn't listed leaves the list as it
    // is.
    std::erase(m_windows, &window);
}

IViewerWindow* TViewerWindows::GetWindow(int index) const
{
    return index >= 0 && index < GetCount() ? m_windows[index] : nullptr;
}

IViewerWindow* TViewerWindows::FindWindowByName(const QString& name) const
{
    const auto found = std::ranges::find(m_windows, name, &TViewerWindow::GetWindowName);
    return found == m_windows.end() ? nullptr : *found;
}

TViewerWindow* TViewerWindows::FindWindowByTag(int tag) const
{
    const auto found = std::ranges::find(m_windows, tag, &TViewerWindow::GetWindowTag);
    return found == m_windows.end() ? nullptr : *found;
}

IViewerWindow* TViewerWindows::GetLoadingWindow() const
{
    // Tags start at 0, so the initial -1 matches no window and the first window is used. The same
    // happens when no open window has the chosen tag; with no window open the result is null.
    IViewerWindow* const window = FindWindowByTag(m_loadingWindow);
    return window ? window : GetWindow(0);
}

void TViewerWindows::InvalidateAllWindows()
{
    std::ranges::for_each(m_windows, &TViewerWindow::InvalidateAllViewPorts);
}

void TViewerWindows::ResetAllWindowBuffers()
{
    std::ranges::for_each(m_windows, &TViewerWindow::ResetAllViewBuffers);
}

void TViewerWindows::ShowErrors()
{
    std::ranges::for_each(m_windows, &TViewerWindow::ShowErrors);
}

void TViewerWindows::DisableAll()
{
    for (TViewerWindow* window : m_windows)
        window->setEnabled(false);
}

void TViewerWindows::EnableAll()
{
    for (TViewerWindow* window : m_windows)
        window->setEnabled(true);
}
