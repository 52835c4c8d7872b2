// A view, a viewport and a series area that only keep what they are told, for tests of code that works on
// them.
#pragma once

#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"

#include <QWidget>

// Implements the interfaces of a view, a series area and a viewport with plain public fields, so
// that a test can set a state directly and read back what the code under test changed. Setters
// store their argument or drop it, and operations such as painting, locking and rebuilding do
// nothing. The three objects don't keep each other in step: giving a viewport its item doesn't
// tell the view of its viewport. Pointers to viewports and areas are raw, so the test has to keep
// those objects alive as long as they are used.
class TestView : public IViewItem, public IFilterSettingsList, public std::enable_shared_from_this<TestView>
{
public:
    std::shared_ptr<IDataItem> item;
    int frame = 0;
    // Not owned, like the owner below. Both stay null until a test or a setter fills them.
    IViewPort* viewPort = nullptr;
    ISeriesArea* owner = nullptr;
    bool selected = false;
    bool viewPortActive = false;
    // Starts with default values instead of null, so code may read the transformation before
    // anyone has set one. It is replaced as a whole, never edited through this pointer.
    std::shared_ptr<const TTransformInfo> transform = std::make_shared<TTransformInfo>();
    bool highlighted = false;
    bool stateLoaded = false;
    QSize renderSize;
    int renderDPI = kMonitorDPI;
    bool forScreen = true;

    // The same for each view, so code that tells views apart by their ID can't be tested with two
    // of these.
    int GetID() const override { return 1; }
    std::shared_ptr<IDataItem> GetDataItem() const override { return item; }
    // Derived from the item at each call, so a test sets only the item and no second field can
    // disagree with it.
    std::shared_ptr<IImageItem> GetImageItem() const override { return Supports<IImageItem>(item); }
    int GetFrameIndex() const override { return frame; }
    void SetFrameIndex(int newFrame) override { frame = newFrame; }
    IViewPort* GetViewPort() const override { return viewPort; }
    void SetViewPort(IViewPort* newViewPort) override { viewPort = newViewPort; }
    ISeriesArea* GetOwner() const override { return owner; }
    void SetOwner(ISeriesArea* area) override { owner = area; }
    int GetSortKey() const override { return 0; }
    void SetSortKey(int) override { }
    bool GetSelected() const override { return selected; }
    void SetSelected(bool isSelected) override { selected = isSelected; }
    bool IsViewPortActive() const override { return viewPortActive; }
    void SetViewPortActive(bool isActive) override { viewPortActive = isActive; }
    // The view is its own list of settings. The interface wants a changeable list from a const
    // method, hence the cast, which is valid as long as the view itself wasn't created const.
    IFilterSettingsList& GetFilterSettings() const override { return const_cast<TestView&>(*this); }
    std::shared_ptr<const TTransformInfo> GetTransformInfo() const override { return transform; }
    void SetTransformInfo(std::shared_ptr<const TTransformInfo> info) override
    {
        transform = std::move(info);
    }
    bool GetHighlighted() const override { return highlighted; }
    void SetHighlighted(bool isHighlighted) override { highlighted = isHighlighted; }
    bool GetStateLoaded() const override { return stateLoaded; }
    void SetStateLoaded(bool isLoaded) override { stateLoaded = isLoaded; }
    QSize GetRenderSize() const override { return renderSize; }
    int GetRenderDPI() const override { return renderDPI; }
    // Drops the resolution: GetRenderDPI keeps its value until a test writes renderDPI itself.
    void SetRenderSize(QSize size, int) override { renderSize = size; }
    RenderResult Render(bool) override { return RenderResult::NothingToDo; }
    RenderResult FilterInto(
        IBitmapBuffer&, bool, const std::vector<std::shared_ptr<IFilterSetting>>&, int) override
    {
        // Reports failure without touching the buffer, so a caller gets to its path for pictures
        // that can't be made.
        return RenderResult::Failed;
    }
    bool IsForScreen() const override { return forScreen; }
    bool UsesFilterThread() const override { return false; }
    bool IsUpToDate() const override { return true; }
    void Paint(QPainter&) override { }
    void ViewPortChanged(IViewPort&) override { }
    void Invalidate() override { }
    void ReleaseMemory() override { }
    void ReleaseBuffers() override { }
    void Lock() override { }
    // Locks keep no state, so this succeeds even between Lock and Unlock.
    bool TryLock() override { return true; }
    void Unlock() override { }
    void SaveState() override { }
    void LoadState() override { }
    void InitDestroy() override { }
    bool IsDestroying() const override { return false; }

    // The list stays empty: a setting given to PutSetting is forgotten, and looking for it
    // afterwards still yields null.
    std::shared_ptr<IFilterSetting> FindSetting(std::string_view) const override { return {}; }
    void PutSetting(const std::shared_ptr<IFilterSetting>&) override { }
    void RemoveSetting(std::string_view) override { }
    std::vector<std::shared_ptr<IFilterSetting>> GetSettings() const override { return {}; }
    bool Runs(std::string_view) const override { return false; }
    void IgnoreSwitches() override { }
    void MarkApplied(const IFilterSetting&, int) override { }
};

// Its views are whatever the test puts into the vector. The notifications about added, removed or
// changed views leave it as it is, and IsEmpty follows the vector alone.
class TestSeriesArea : public ISeriesArea
{
public:
    std::vector<std::shared_ptr<IViewItem>> views;
    bool updating = false;

    QWidget* GetWidget() override { return nullptr; }
    ISeriesGrid* GetSeriesGrid() const override { return nullptr; }
    int GetIndex() const override { return 0; }
    // Agrees with GetViewPort, which has null for any index, although GetTiles tells of one tile.
    int GetViewPortCount() const override { return 0; }
    IViewPort* GetViewPort(int) const override { return nullptr; }
    std::vector<std::shared_ptr<IViewItem>> GetViews() const override { return views; }
    bool IsEmpty() const override { return views.empty(); }
    bool IsUpdating() const override { return updating; }
    std::shared_ptr<ISeries2SAConnection> GetConnection() const override { return {}; }
    void AttachConnection(const std::shared_ptr<ISeries2SAConnection>&) override { }
    void ViewAdded(int) override { }
    void ViewRemoved(int) override { }
    void ViewsChanged() override { }
    void ViewsCleared() override { }
    void SetLayout(int, int) override { }
    void ShowView(int) override { }
    void Rebuild() override { }
    QSize GetTiles() const override { return {1, 1}; }
    int GetPosition() const override { return 0; }
    void ScrollBy(int) override { }
    void Lock() override { }
    void Unlock() override { }
    void InvalidateViewPorts() override { }
    void ResetViewBuffers() override { }
    void SelectAll() override { }
    void DeselectAll() override { }
    void SelectRange(int, int) override { }
    void Clear() override { }
    void Stop() override { }
    void EndText() override { }
};

// A real widget, so size, focus and cursor are those that Qt keeps, and a QApplication must exist
// before one is made.
class TestViewPort : public QWidget, public IViewPort
{
public:
    explicit TestViewPort(ISeriesArea* area = nullptr)
        : area(area)
    {
    }

    std::shared_ptr<IViewItem> item;
    // Not owned. The interface can't change it, so a test gives it to the constructor or assigns
    // it here.
    ISeriesArea* area;
    bool connected = true;
    bool active = false;
    // Has to be set before GetUserEvents is called, which dereferences it.
    IUserEventsObserver* userEvents = nullptr;

    QWidget* GetWidget() override { return this; }
    std::shared_ptr<IViewItem> GetViewItem() const override { return item; }
    void SetViewItem(const std::shared_ptr<IViewItem>& newItem) override { item = newItem; }
    ISeriesArea* GetSeriesArea() const override { return area; }
    bool IsSeriesAreaConnected() const override { return connected; }
    bool GetActive() const override { return active; }
    void SetActive(bool isActive) override { active = isActive; }
    // Stays false whatever SetSelected is told, unlike the selection of TestView.
    bool GetSelected() const override { return false; }
    void SetSelected(bool) override { }
    int GetIndex() const override { return 0; }
    // Follows the widget, so a test chooses it with resize().
    QSize GetClientSize() const override { return size(); }
    void Invalidate() override { }
    void SetFocus() override { setFocus(); }
    void SetCursor(const QCursor& newCursor) override { setCursor(newCursor); }
    QCursor GetCursor() const override { return cursor(); }
    IUserEventsObserver& GetUserEvents() override { return *userEvents; }
};
