/*
 * Keeps track of the active view port and tells the listeners when it changes. SetActiveViewPort
 * moves the active mark and the keys, lets Publish renew the snapshot in m_active and then
 * notifies. While the series area of the former view port is updating, only listeners that follow
 * updates hear each step; the others hear of the end once m_rest has run out. Changes of filter
 * settings reach the listeners by a path of their own, m_settingsChanged. Finalize cancels both
 * delayed notifications.
 */
#include "frame/gui/GUIManager.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/PluginServices.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

namespace {

using ViewItems = std::vector<std::shared_ptr<IViewItem>>;

std::shared_ptr<IViewItem> ViewItemOf(const IViewPort* viewPort)
{
    return viewPort ? viewPort->GetViewItem() : nullptr;
}

ISeriesArea* SeriesAreaOf(const IViewPort* viewPort)
{
    return viewPort ? viewPort->GetSeriesArea() : nullptr;
}

// True for the same object only, also when it is gone by now.
bool IsSame(const std::weak_ptr<IViewItem>& a, const std::shared_ptr<IViewItem>& b)
{
    // Compares ownership instead of addresses, so a new item at the address of a deleted one
    // counts as another. Two empty pointers count as the same.
    return !a.owner_before(b) && !b.owner_before(a);
}

// Keys go to where the user works, unless he types somewhere else.
void TakeKeys(IViewPort& viewPort, const QWidget* formerWidget)
{
    // This is the window of the new view port: a text field that has the focus there keeps it, and
    // only the widget of the former view port gives it up.
    const QWidget* focused = viewPort.GetWidget()->window()->focusWidget();
    if (!focused || focused == formerWidget)
        viewPort.SetFocus();
}

void Append(ViewItems& items, const ViewItems& more)
{
    items.insert(items.end(), more.begin(), more.end());
}

}

TGUIManager::TGUIManager()
    : m_settingsChanged(
        [this] { m_listeners.Notify([](IGUIListener& listener) { listener.ActiveSettingsChanged(); }); })
{
    constexpr int kRest = 150; // milliseconds without a step
    m_rest.setSingleShot(true);
    m_rest.setInterval(kRest);
    QObject::connect(&m_rest, &QTimer::timeout, [this] { Guarded([this] { NotifyRest(); }); });
}

void TGUIManager::Initialize()
{
    for (const auto& filter : TPluginServices::Instance().All<IFilter>())
        m_filters.push_back(filter->AddListener(this));
}

void TGUIManager::Finalize()
{
    m_filters.clear();
    m_settingsChanged.Cancel();
    m_rest.stop();
}

void TGUIManager::FilterChanged(const std::shared_ptr<IFilterSetting>& setting)
{
    const auto view = GetActiveViewItem();
    // Without a setting the change concerns whatever view is active. Otherwise the view must hold
    // this very object under the filter's ID, so a setting that only other views use requests
    // nothing.
    if (view && (!setting || view->FindFilterSetting(setting->GetFilter().GetFilterID()) == setting))
        m_settingsChanged.Request();
}

void TGUIManager::SetActiveViewPort(IViewPort* viewPort)
{
    IViewPort* const old = GetActiveViewPort();
    const std::shared_ptr<IViewItem> item = ViewItemOf(viewPort);
    const int frame = item ? item->GetFrameIndex() : 0;
    // The frame counts too: if the same item has gone from frame 4 to frame 5, the listeners hear
    // of it although the view port stays.
    if (viewPort == old && IsSame(m_viewItem, item) && frame == m_frame)
        return;

    if (viewPort != old) {
        if (old) {
            old->SetActive(false);
            old->Invalidate();
        }
        // Taken before m_widget changes, because TakeKeys has to know whose focus may move on.
        const QWidget* formerWidget = m_widget;
        m_viewPort = viewPort;
        m_widget = viewPort ? viewPort->GetWidget() : nullptr;
        if (viewPort) {
            viewPort->SetActive(true);
            viewPort->Invalidate();
            TakeKeys(*viewPort, formerWidget);
        }
    }
    // The whole state is stored before the listeners are called, so one that asks back gets the
    // new view port, and one that sets the same again ends at the check above.
    m_frame = frame;
    Publish(item);
    NotifyActiveChanged(old, viewPort);
}

void TGUIManager::Publish(const std::shared_ptr<IViewItem>& item)
{
    // The former item may be gone by now, hence the lock. One that stays active isn't switched off
    // in between.
    if (const auto former = m_viewItem.lock(); former && former != item)
        former->SetViewPortActive(false);
    if (item)
        item->SetViewPortActive(true);
    m_viewItem = item;

    ISeriesArea* const area = GetActiveSeriesArea();
    const ISeriesGrid* const grid = area ? area->GetSeriesGrid() : nullptr;
    // Each call makes a new constant object instead of changing the present one, so whoever still
    // holds that keeps a consistent set.
    m_active = std::make_shared<const ActiveView>(item, area, grid ? grid->GetOwner() : nullptr);
}

IViewPort* TGUIManager::GetActiveViewPort() const
{
    // m_viewPort is a plain pointer that counts only while m_widget is set, so the other methods
    // have to ask here instead of using it directly.
    return m_widget ? m_viewPort : nullptr;
}

std::shared_ptr<IViewItem> TGUIManager::GetActiveViewItem() const
{
    return ViewItemOf(GetActiveViewPort());
}

ISeriesArea* TGUIManager::GetActiveSeriesArea() const
{
    return SeriesAreaOf(GetActiveViewPort());
}

IViewPort* TGUIManager::GetFocusedViewPort() const
{
    IViewPort* const viewPort = GetActiveViewPort();
    return viewPort && viewPort->IsSeriesAreaConnected() ? viewPort : nullptr;
}

std::shared_ptr<IViewItem> TGUIManager::GetFocusedViewItem() const
{
    return ViewItemOf(GetFocusedViewPort());
}

ISeriesArea* TGUIManager::GetFocusedSeriesArea() const
{
    return SeriesAreaOf(GetFocusedViewPort());
}

ViewItems TGUIManager::CollectViewItems(bool onlySelected) const
{
    ViewItems items;
    const auto windows = RequireService<IViewerWindows>("IViewerWindows");
    for (int i = 0; i < windows->GetCount(); ++i)
        if (IViewerWindow* window = windows->GetWindow(i))
            Append(items, CollectViewItems(*window, onlySelected));
    return items;
}

ViewItems TGUIManager::CollectViewItems(IViewerWindow& window, bool onlySelected) const
{
    ViewItems items;
    const ISeriesGrid& grid = window.GetSeriesGrid();
    for (int i = 0; i < grid.GetSeriesAreaCount(); ++i)
        if (ISeriesArea* area = grid.GetSeriesArea(i))
            Append(items, CollectViewItems(*area, onlySelected));
    return items;
}

ViewItems TGUIManager::CollectViewItems(ISeriesArea& area, bool onlySelected) const
{
    ViewItems items = area.GetViews();
    // The item in the active view port stays in the list even when it isn't selected.
    if (onlySelected)
        std::erase_if(
            items, [](const auto& item) { return !item->GetSelected() && !item->IsViewPortActive(); });
    return items;
}

int TGUIManager::BeginUpdate()
{
    return ++m_updateCount;
}

int TGUIManager::EndUpdate()
{
    // Checked before counting down, so a surplus call throws and leaves the counter at zero.
    if (m_updateCount < 1)
        throw Exception(QStringLiteral("FocusBlockCounter underrun"));
    return --m_updateCount;
}

void TGUIManager::NotifyViewsChanged(ISeriesArea& area)
{
    m_listeners.Notify([&](IGUIListener& listener) { listener.ViewsChanged(area); });
}

void TGUIManager::MouseDown(IViewPort& sender, const MouseInput&)
{
    SetActiveViewPort(&sender);
    // Unlike TakeKeys, a click takes the keys from a text field too, and also when the view port
    // was active already.
    sender.SetFocus();
}

void TGUIManager::NotifyActiveChanged(IViewPort* oldViewPort, IViewPort* newViewPort)
{
    // Between BeginUpdate and EndUpdate a notification is dropped, not postponed: EndUpdate only
    // counts down. The active view port itself has changed nevertheless.
    if (m_updateCount > 0)
        return;
    const ISeriesArea* area = SeriesAreaOf(oldViewPort);
    const bool isStep = area && area->IsUpdating();
    // Every step starts the time anew: steps at 0, 100 and 200 milliseconds lead to one NotifyRest
    // at 350. Any other change goes to all listeners at once, so a pending rest has nothing left
    // to tell.
    if (isStep)
        m_rest.start();
    else
        m_rest.stop();
    m_listeners.Notify([&](IGUIListener& listener) {
        if (!isStep || listener.FollowsUpdates())
            listener.ActiveViewPortChanged(oldViewPort, newViewPort);
    });
}

// Those who didn't follow the steps hear where they ended.
void TGUIManager::NotifyRest()
{
    // Asked only now, as the view port may have changed or gone since the last step. It is passed
    // as old and new alike, and both are null when none is active.
    IViewPort* const viewPort = GetActiveViewPort();
    m_listeners.Notify([&](IGUIListener& listener) {
        if (!listener.FollowsUpdates())
            listener.ActiveViewPortChanged(viewPort, viewPort);
    });
}
