// One series on the screen.
#pragma once

#include "data/container/ViewsList.h"
#include "interfaces/UserEvents.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "viewer/grid/AreaPictures.h"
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
    // What the tiles show in turn: the views of the series, or the pictures in place of them.
    TViewsList::Items GetViewList() const;
    int GetViewCount() const { return GetViewList().Count(); }
    // The active view when it is in this area, else that of the first tile; null when the area shows no image
    // of its series.
    std::shared_ptr<IViewItem> GetCurrentView() const;
    bool IsEmpty() const override { return GetImages().IsEmpty(); }
    int GetPosition() const override;

    std::shared_ptr<ISeries2SAConnection> GetConnection() const override { return m_connection; }
    void AttachConnection(const std::shared_ptr<ISeries2SAConnection>& connection) override;

    void ViewAdded(int index) override;
    void ViewRemoved(int index) override;
    void ViewsChanged() override;
    void ViewsCleared() override;

    void SetLayout(int columns, int rows) override;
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
    void EndText() override;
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
    // Moves by images of the stack, as the user does it: series that scroll together follow. Beyond its end
    // it stays there, or goes on at the other one.
    void MoveThroughStack(int images, bool wraps = false);
    void MoveToImage(int index);
    // Moves as another series has moved. What goes beyond the end, or is less than a row of tiles, counts
    // when that one goes on, until the user moves this one.
    void FollowBy(int images);
    void ForgetExcess() { m_excess = 0; }

    void SelectAll() override { SelectRange(0, GetViewCount() - 1); }
    void DeselectAll() override;
    void SelectRange(int first, int last) override;

    // Shows pictures in place of the images, in tiles of their own. Null ends it: tiles and images are as
    // they were. They end, too, when the area gets another series or none.
    void ShowPictures(std::shared_ptr<IAreaPictures> pictures, QSize tiles = {1, 1});
    const std::shared_ptr<IAreaPictures>& GetPictures() const { return m_pictures; }
    // The resolution for what is drawn on the images.
    void SetDPI(int dpi);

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
    void hideEvent(QHideEvent*) override { Stop(); } // but one of its tiles may fill the screen

private:
    // How the images were shown before pictures took their place.
    struct Place
    {
        QSize tiles;
        std::weak_ptr<IViewItem> first;
        std::weak_ptr<IViewItem> active;
    };

    IViewPort* ActiveViewPort() const; // null when it is elsewhere
    TViewsList::Items GetImages() const;
    int IndexOf(const IViewItem* view) const; // -1 when it isn't among the views
    void EndPictures();

    void TilesChanged();
    void ChangeViewPorts();
    int PositionFor(int view) const; // the m_position at which a view is on the screen
    void AddViewPort();
    void RemoveViewPort();
    void PlaceTiles();

    void ShowDensity(std::optional<double> density);
    void RebuildSoon();
    void SetPosition(int position);
    int HiddenRows() const; // rows of tiles for which the area has no room
    void UpdateScrollBar();
    bool IsStuck(IViewPort& viewPort) const;
    void Wheel(IViewPort& sender, const MouseInput& input, int rows, bool& handled);
    void StepActive(int views);
    void MoveTogether(const std::function<void()>& move);
    void FetchAround();

    ISeriesGrid* m_grid;
    int m_index = 0;
    std::shared_ptr<ISeries2SAConnection> m_connection;
    std::shared_ptr<IAreaPictures> m_pictures;
    Place m_formerPlace;           // what the area showed before the pictures came
    bool m_areTilesChosen = false; // since the pictures came
    std::vector<TViewPort*> m_viewPorts;
    int m_dpi = kMonitorDPI;
    TMMSimpleLayout m_layout;
    QScrollBar* m_scrollBar;
    int m_position = 0;
    int m_excess = 0;          // images that FollowBy couldn't move on: past an end, or less than a row
    int m_selectionAnchor = 0; // the view where a range selection begins
    TCine m_cine{*this};
    int m_lockCount = 0;
    bool m_isStepping = false;
    bool m_rebuildIsDue = false;
};
