// One series on the screen.
#pragma once

#include "data/container/ViewsList.h"
#include "interfaces/UserEvents.h"
#include "interfaces/Viewer.h"
#include "viewer/grid/Layout.h"
#include "viewer/stack/Cine.h"

#include <QWidget>

class QScrollBar;
class TViewPort;

// Shows the views of a series in a grid of viewports, from the position on. Several changes of the series
// that come together place the views once.
class TSeriesArea : public QWidget, public ISeriesArea, public IUserEvents
{
public:
    TSeriesArea(ISeriesGrid& grid, QWidget* parent);
    ~TSeriesArea() override;

    QWidget* GetWidget() override { return this; }
    ISeriesGrid* GetSeriesGrid() const override { return m_grid; }
    int GetIndex() const override { return m_index; }
    void SetIndex(int index) { m_index = index; }

    int GetViewPortCount() const override { return static_cast<int>(m_viewPorts.size()); }
    IViewPort* GetViewPort(int index) const override; // null outside the grid
    std::vector<std::shared_ptr<IViewItem>> GetViews() const override;
    TViewsList::Items GetViewList() const;
    int GetViewCount() const { return GetViewList().Count(); }
    // The active view when it is in this area, else that of the first tile; null when the area is empty.
    std::shared_ptr<IViewItem> GetCurrentView() const;
    bool IsEmpty() const override { return GetViewCount() == 0; }
    int GetPosition() const override { return m_position; }

    std::shared_ptr<ISeries2SAConnection> GetConnection() const override { return m_connection; }
    void AttachConnection(const std::shared_ptr<ISeries2SAConnection>& connection) override;

    void ViewAdded(int index) override;
    void ViewRemoved(int index) override;
    void ViewsChanged() override;
    void ViewsCleared() override;

    void SetLayout(int columns, int rows) override { m_layout.SetGrid(columns, rows); }
    QSize GetTiles() const override { return {m_layout.GetColumns(), m_layout.GetRows()}; }
    const TSimpleLayout& GetLayout() const { return m_layout; }
    bool IsSingleTile() const { return m_layout.GetTileCount() == 1; }

    void Rebuild() override;
    void Lock() override { ++m_lockCount; }
    void Unlock() override;
    bool IsLocked() const { return m_lockCount > 0; }
    bool IsUpdating() const override { return m_isStepping; }

    void InvalidateViewPorts() override;
    void ResetViewBuffers() override;

    void Clear() override;
    void Stop() override { m_cine.StopCine(); }
    TCine& GetCine() { return m_cine; }
    // A viewport that was shown elsewhere is in its place again.
    void TakeBack(TViewPort& viewPort);
    // Gives up series and viewports for good.
    void Detach();

    void ScrollBy(int rows) override;
    void ShowView(int index) override;
    // Brings a view onto the screen; it becomes the active one when the user works in this area.
    void ScrollToIndex(int index);
    void ShowFrame(IViewItem& film, int frame);
    // By images of the stack, as the user does it: series that scroll together follow. Beyond its end it
    // stays there, or goes on at the other one.
    void MoveThroughStack(int images, bool wraps = false);
    void MoveToImage(int index);
    // As another series moved. What goes beyond the end counts when that one comes back, until the user moves
    // this one.
    void FollowBy(int images);
    void ForgetExcess() { m_excess = 0; }

    void SelectAll() override { SelectRange(0, GetViewCount() - 1); }
    void DeselectAll() override;
    void SelectRange(int first, int last) override;

    // A single view instead of those of the series, for pictures made from all of them. Null ends it.
    void SetOverrideView(const std::shared_ptr<IViewItem>& view);

    void MouseDown(IViewPort& sender, const MouseInput& input) override;
    void MouseMove(IViewPort& sender, const MouseInput& input) override;
    void MouseLeave(IViewPort& sender) override;
    void MouseWheelDown(IViewPort& sender, const MouseInput& input, bool& handled) override;
    void MouseWheelUp(IViewPort& sender, const MouseInput& input, bool& handled) override;
    void Click(IViewPort& sender, const MouseInput& input) override;
    void KeyDown(IViewPort& sender, QKeyEvent& event) override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent*) override;

private:
    IViewPort* ActiveViewPort() const; // null when it is elsewhere

    void TilesChanged();
    void ChangeViewPorts();
    int PositionFor(int view) const; // with which a view is on the screen
    void AddViewPort();
    void RemoveViewPort();
    void PlaceTiles();

    void ShowDensity(std::optional<double> density);
    void RebuildSoon();
    void SetPosition(int position);
    int HiddenRows() const; // of tiles, when the first ones are shown
    void UpdateScrollBar();
    bool IsStuck(IViewPort& viewPort) const;
    void Wheel(IViewPort& sender, int rows, bool& handled);
    void StepActive(int views);
    void MoveByUser(const std::function<void()>& move);
    void FetchAround();

    ISeriesGrid* m_grid;
    int m_index = 0;
    std::shared_ptr<ISeries2SAConnection> m_connection;
    std::shared_ptr<IViewItem> m_overrideView;
    std::vector<TViewPort*> m_viewPorts;
    TMMSimpleLayout m_layout;
    QScrollBar* m_scrollBar;
    int m_position = 0;
    int m_excess = 0;          // images by which the series would be beyond its end
    int m_selectionAnchor = 0; // the view where a range selection begins
    TCine m_cine{*this};
    int m_lockCount = 0;
    bool m_isStepping = false;
    bool m_rebuildIsDue = false;
};
