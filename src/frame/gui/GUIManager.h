// Knows the viewport that the user works in, and tells those who follow it.
#pragma once

#include "interfaces/GUIManager.h"
#include "platform/ObserverList.h"

#include <QPointer>
#include <QWidget>

// Registered at start-up. A mouse button pressed on a viewport makes it the active one. Main thread only.
class TGUIManager : public IGUIManager
{
public:
    QString GetServiceName() const override { return QStringLiteral("GUI Manager"); }

    void SetActiveViewPort(IViewPort* viewPort) override;
    IViewPort* GetActiveViewPort() const override;
    std::shared_ptr<IViewItem> GetActiveViewItem() const override;
    ISeriesArea* GetActiveSeriesArea() const override;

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

    void AddObserver(IGUIListener* listener) override { m_listeners.Add(listener); }
    void RemoveObserver(IGUIListener* listener) override { m_listeners.Remove(listener); }
    void NotifyViewsChanged(ISeriesArea& area) override;

    void MouseDown(IViewPort& sender, const MouseInput& input) override;

private:
    void NotifyActiveChanged(IViewPort* oldViewPort, IViewPort* newViewPort);

    IViewPort* m_viewPort = nullptr;
    QPointer<QWidget> m_widget;          // of the active viewport: a viewport that is gone is active no more
    std::weak_ptr<IViewItem> m_viewItem; // what it showed when it was last announced
    int m_updateCount = 0;
    ObserverList<IGUIListener> m_listeners;
};
