// Knows the viewport that the user works in, and tells those who follow it.
#pragma once

#include "foundation/services/Throttle.h"
#include "interfaces/Filter.h"
#include "interfaces/GUIManager.h"

#include <QPointer>
#include <QTimer>
#include <QWidget>

#include <atomic>

// Registered at start-up. A mouse button pressed on a viewport makes it the active one. Main thread only, but
// for GetActive.
class TGUIManager : public IGUIManager, private IFilterEvents
{
public:
    TGUIManager();

    QString GetServiceName() const override { return QStringLiteral("GUI Manager"); }
    void Initialize() override;
    void Finalize() override;

    void SetActiveViewPort(IViewPort* viewPort) override;
    IViewPort* GetActiveViewPort() const override;
    std::shared_ptr<IViewItem> GetActiveViewItem() const override;
    ISeriesArea* GetActiveSeriesArea() const override;
    std::shared_ptr<const ActiveView> GetActive() const override { return m_active.load(); }

    IViewPort* GetFocusedViewPort() const override;
    std::shared_ptr<IViewItem> GetFocusedViewItem() const override;
    ISeriesArea* GetFocusedSeriesArea() const override;

    std::vector<std::shared_ptr<IViewItem>> CollectViewItems(bool onlySelected) const override;
    std::vector<std::shared_ptr<IViewItem>> CollectViewItems(
        ISeriesArea& area, bool onlySelected) const override;
    std::vector<std::shared_ptr<IViewItem>> CollectViewItems(
        IViewerWindow& window, bool onlySelected) const override;

    int BeginUpdate() override;
    int EndUpdate() override;

    Subscription AddObserver(IGUIListener* listener) override { return m_listeners.Add(listener); }
    void NotifyViewsChanged(ISeriesArea& area) override;

    void MouseDown(IViewPort& sender, const MouseInput& input) override;

private:
    void FilterChanged(const std::shared_ptr<IFilterSetting>& setting) override;
    void Publish(const std::shared_ptr<IViewItem>& item);
    void NotifyActiveChanged(IViewPort* oldViewPort, IViewPort* newViewPort);
    void NotifyRest();

    IViewPort* m_viewPort = nullptr;
    QPointer<QWidget> m_widget;          // of the active viewport: a viewport that is gone is active no more
    std::weak_ptr<IViewItem> m_viewItem; // what it showed when it was last announced
    int m_frame = 0;                     // of that item
    std::atomic<std::shared_ptr<const ActiveView>> m_active = std::make_shared<const ActiveView>();
    int m_updateCount = 0;
    ObserverList<IGUIListener> m_listeners;
    std::vector<Subscription> m_filters;
    TThrottle m_settingsChanged;
    QTimer m_rest; // runs while somebody pages through images
};
