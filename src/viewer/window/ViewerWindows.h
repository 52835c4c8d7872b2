// The registry of open viewer windows.
#pragma once

#include "interfaces/Viewer.h"

#include <vector>

class IViewItem;
class TViewerWindow;

// Finds an image among those on the screen; null when it isn't there. FindView (data/container/) also finds
// those that the user has paged past.
std::shared_ptr<IViewItem> FindViewItemBySOPInstanceUID(const QString& uid);

// A window lives until it is closed. Main thread only.
class TViewerWindows : public IViewerWindows
{
public:
    QString GetServiceName() const override { return QStringLiteral("ViewerWindows Manager"); }

    IViewerWindow& CreateViewerWindow(std::function<void(IViewerWindow&)> onClose = {}) override;
    void RemoveWindow(IViewerWindow& window) override;
    int GetCount() const override { return static_cast<int>(m_windows.size()); }
    IViewerWindow* GetWindow(int index) const override;
    IViewerWindow* FindWindowByName(const QString& name) const override;
    IViewerWindow* GetLoadingWindow() const override;
    void SetLoadingWindow(int tag) override { m_loadingWindow = tag; }

    void InvalidateAllWindows() override;
    void ResetAllWindowBuffers() override;
    void ShowErrors(); // of the log, in the status bars
    void DisableAll() override;
    void EnableAll() override;

private:
    TViewerWindow* FindWindowByTag(int tag) const;

    std::vector<TViewerWindow*> m_windows; // in the order in which they were opened
    int m_loadingWindow = -1;
};
