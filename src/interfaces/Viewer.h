// Viewer windows with their grid of series areas.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <QSize>

#include <functional>
#include <optional>
#include <vector>

class ISeries2SAConnection;
class ISeriesGrid;
class IViewItem;
class IViewPort;
class IViewerWindow;
class QAction;
class QDockWidget;
class QMenu;
class QWidget;

// One cell of a series grid: shows the views of one series in a grid of viewports. Main thread only.
class ISeriesArea
{
public:
    virtual ~ISeriesArea() = default;

    virtual QWidget* GetWidget() = 0;
    virtual ISeriesGrid* GetSeriesGrid() const = 0;
    virtual int GetIndex() const = 0; // in the grid

    virtual int GetViewPortCount() const = 0;
    virtual IViewPort* GetViewPort(int index) const = 0;
    virtual std::vector<std::shared_ptr<IViewItem>> GetViews() const = 0; // all of the series, in order
    virtual bool IsEmpty() const = 0;
    virtual bool IsUpdating() const = 0; // it is just stepping through the series

    // The series shown here; null when empty. Called by the connection itself.
    virtual std::shared_ptr<ISeries2SAConnection> GetConnection() const = 0;
    virtual void AttachConnection(const std::shared_ptr<ISeries2SAConnection>& connection) = 0;

    virtual void ViewAdded(int index) = 0;
    virtual void ViewRemoved(int index) = 0;
    virtual void ViewsChanged() = 0;
    virtual void ViewsCleared() = 0;

    // Parts the area into equal tiles.
    virtual void SetLayout(int columns, int rows) = 0;
    virtual QSize GetTiles() const = 0;  // columns and rows
    virtual int GetPosition() const = 0; // of the image in the first tile, also while planes cover it
    virtual void ScrollBy(int rows) = 0; // of tiles; ends at the first and the last
    // Brings a view onto the screen and makes its viewport the active one.
    virtual void ShowView(int index) = 0;
    virtual void Rebuild() = 0;
    // While locked the views keep their places. These nest; the last unlock places them anew.
    virtual void Lock() = 0;
    virtual void Unlock() = 0;
    virtual void InvalidateViewPorts() = 0; // paints again, and renders what isn't up to date
    virtual void ResetViewBuffers() = 0;    // renders the texts and drawings of all views again

    virtual void SelectAll() = 0;
    virtual void DeselectAll() = 0;
    virtual void SelectRange(int first, int last) = 0; // in either order; nothing when one is outside

    virtual void Clear() = 0;
    virtual void Stop() = 0;    // ends cine playback
    virtual void EndText() = 0; // that the user is still writing; it stays with its image
};

class ISeriesGrid
{
public:
    static constexpr int kMostColumns = 8; // also the most rows

    virtual ~ISeriesGrid() = default;

    virtual IViewerWindow* GetOwner() const = 0; // null in a print preview
    virtual int GetSeriesAreaCount() const = 0;
    virtual ISeriesArea* GetSeriesArea(int index) const = 0;
    virtual ISeriesArea* GetFirstEmptySeriesArea() const = 0;
    // Parts the grid into equal areas, as many as it may have. Areas that are left over are closed with what
    // they show.
    virtual void SetLayout(int columns, int rows) = 0;
    virtual void ClearAll() = 0;
};

class IViewerWindow
{
public:
    virtual ~IViewerWindow() = default;

    virtual QWidget* GetWidget() = 0;
    virtual ISeriesGrid& GetSeriesGrid() = 0;
    virtual QString GetWindowName() const = 0;
    virtual void SetWindowName(const QString& name) = 0;
    virtual int GetWindowTag() const = 0; // the window's number, from 0
    // The value of the image under the mouse; nothing clears it.
    virtual void ShowStatusValue(std::optional<double> density) = 0;
    // Shows a text in large letters over the images, for a moment.
    virtual void ShowStatusText(const QString& text) = 0;

    // Both look for a GUID, and answer null when no command or panel has it.
    virtual QAction* FindAction(std::string_view command) const = 0;
    virtual QDockWidget* FindPanel(std::string_view panel) const = 0;
    // The menu of a right click on an image: what can be done with the active one.
    virtual QMenu* GetPopupMenu() const = 0;

    virtual void Show() = 0;
    virtual void BringToFront() = 0;
    virtual void Close() = 0;
};

// The registry of open viewer windows.
class IViewerWindows : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{1C8072EE-91E3-4615-9D76-B51D4A624CE3}";

    virtual IViewerWindow& CreateViewerWindow(std::function<void(IViewerWindow&)> onClose = {}) = 0;
    virtual void RemoveWindow(IViewerWindow& window) = 0;
    virtual int GetCount() const = 0;
    virtual IViewerWindow* GetWindow(int index) const = 0; // null outside the list
    virtual IViewerWindow* FindWindowByName(const QString& name) const = 0;

    // The window that shows what is being loaded: the one with this number, else the first.
    virtual IViewerWindow* GetLoadingWindow() const = 0; // null when there is none
    virtual void SetLoadingWindow(int tag) = 0;

    virtual void InvalidateAllWindows() = 0;  // paints again, and renders what isn't up to date
    virtual void ResetAllWindowBuffers() = 0; // renders texts and drawings again
    virtual void DisableAll() = 0;
    virtual void EnableAll() = 0;
};
