// A viewer window with a grid of areas, for tests of what loading puts on screen.
#pragma once

#include "data/container/Fakes.h"
#include "data/container/PatientTree.h"
#include "interfaces/SeriesPlacement.h"

// Owns its areas through unique_ptr, so the raw pointers it hands out hold until SetLayout
// replaces the areas.
class TestGrid : public ISeriesGrid
{
public:
    // Called from a constructor, the virtual SetLayout is the one of this class.
    explicit TestGrid(int areaCount) { SetLayout(areaCount, 1); }

    std::vector<std::unique_ptr<ConnectedArea>> areas;

    IViewerWindow* GetOwner() const override { return nullptr; }
    int GetSeriesAreaCount() const override { return static_cast<int>(areas.size()); }
    // The index isn't checked and must be from 0 to below GetSeriesAreaCount().
    ISeriesArea* GetSeriesArea(int index) const override { return areas[index].get(); }
    ISeriesArea* GetFirstEmptySeriesArea() const override { return nullptr; }
    // Makes columns times rows new areas even when the size stays the same, so pointers from
    // before are dangling afterwards.
    void SetLayout(int columns, int rows) override
    {
        areas.clear();
        for (int i = 0; i < columns * rows; ++i)
            areas.push_back(std::make_unique<ConnectedArea>());
    }
    void ClearAll() override { }
};

// One object is both the list of windows and its single window: creating, fetching at 0 and asking
// for the loading window all lead back to it.
class TestWindows : public IViewerWindows, public IViewerWindow
{
public:
    explicit TestWindows(int areaCount)
        : grid(areaCount)
    {
    }

    TestGrid grid;

    QString GetServiceName() const override { return QStringLiteral("Test windows"); }
    // The callback is dropped without being called.
    IViewerWindow& CreateViewerWindow(std::function<void(IViewerWindow&)>) override { return *this; }
    void RemoveWindow(IViewerWindow&) override { }
    int GetCount() const override { return 1; }
    IViewerWindow* GetWindow(int index) const override
    {
        // The interface wants a changeable window from a const method; the cast holds as long as
        // the object itself isn't const.
        return index == 0 ? const_cast<TestWindows*>(this) : nullptr;
    }
    IViewerWindow* FindWindowByName(const QString&) const override { return nullptr; }
    IViewerWindow* GetLoadingWindow() const override { return GetWindow(0); }
    void SetLoadingWindow(int) override { }
    void InvalidateAllWindows() override { }
    void ResetAllWindowBuffers() override { }
    void DisableAll() override { }
    void EnableAll() override { }

    QWidget* GetWidget() override { return nullptr; }
    ISeriesGrid& GetSeriesGrid() override { return grid; }
    QString GetWindowName() const override { return {}; }
    void SetWindowName(const QString&) override { }
    int GetWindowTag() const override { return 0; }
    void ShowStatusValue(std::optional<double>) override { }
    void ShowStatusText(const QString&) override { }
    QAction* FindAction(std::string_view) const override { return nullptr; }
    QDockWidget* FindPanel(std::string_view) const override { return nullptr; }
    QMenu* GetPopupMenu() const override { return nullptr; }
    void Show() override { }
    void BringToFront() override { }
    void Close() override { }
};

// Series take one area after the other.
class TestPlacement : public ISeriesPlacement
{
public:
    explicit TestPlacement(TestGrid& grid)
        : m_grid(grid)
    {
    }

    QString GetServiceName() const override { return QStringLiteral("Test placement"); }
    // Has to be asked before Place: once the areas are all taken, FreeArea() returns null and
    // Place would pass that to Connect.
    bool HasRoom(const TSeries&, IImageItem&) const override { return FreeArea() != nullptr; }
    bool LayOut(const IImageItem&) override { return false; }
    void Place(TSeries& series, IImageItem&) override { series.Connect(FreeArea()); }
    void ShowDocument(const std::shared_ptr<IDataItem>& document) override { shownDocument = document; }

    std::shared_ptr<IDataItem> shownDocument;

private:
    ISeriesArea* FreeArea() const
    {
        // Takes the lowest index that is still empty, which after each Place is the next area.
        const auto free =
            std::ranges::find_if(m_grid.areas, [](const auto& area) { return area->IsEmpty(); });
        return free == m_grid.areas.end() ? nullptr : free->get();
    }

    // A reference, so the grid has to outlive the placement.
    TestGrid& m_grid;
};
