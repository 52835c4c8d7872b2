// Images, views and areas for tests of the patient tree.
#pragma once

#include "interfaces/ViewItem.h"
#include "interfaces/Viewer.h"
#include "support/TestImageItem.h"

class NumberedImage : public TestImageItem
{
public:
    explicit NumberedImage(int instanceNumber = 0)
        : TestImageItem({.rows = 2,
            .columns = 2,
            .bitsAllocated = 16,
            .bitsStored = 16,
            .highBit = 15,
            .photometricInterpretation = "MONOCHROME2"})
        , m_instanceNumber(instanceNumber)
    {
    }
    int GetInstanceNumber() const override { return m_instanceNumber; }

private:
    int m_instanceNumber;
};

class FakeView : public IViewItem, public IFilterSettingsList
{
public:
    explicit FakeView(std::shared_ptr<IDataItem> dataItem)
        : item(std::move(dataItem))
    {
    }

    std::shared_ptr<IDataItem> item;
    ISeriesArea* owner = nullptr;
    IViewPort* viewPort = nullptr;
    std::shared_ptr<IFilterSetting> transformation;
    int loadedStates = 0;
    int savedStates = 0;
    bool destroying = false;

    int GetID() const override { return 1; }
    std::shared_ptr<IDataItem> GetDataItem() const override { return item; }
    std::shared_ptr<IImageItem> GetImageItem() const override { return Supports<IImageItem>(item); }
    int GetFrameIndex() const override { return 0; }
    void SetFrameIndex(int) override { }
    IViewPort* GetViewPort() const override { return viewPort; }
    void SetViewPort(IViewPort* newViewPort) override { viewPort = newViewPort; }
    ISeriesArea* GetOwner() const override { return owner; }
    void SetOwner(ISeriesArea* area) override { owner = area; }
    int GetSortKey() const override { return 0; }
    void SetSortKey(int) override { }
    bool GetSelected() const override { return false; }
    void SetSelected(bool) override { }
    IFilterSettingsList& GetFilterSettings() const override { return const_cast<FakeView&>(*this); }
    std::shared_ptr<const TTransformInfo> GetTransformInfo() const override { return {}; }
    void SetTransformInfo(std::shared_ptr<const TTransformInfo>) override { }
    QSize GetRenderSize() const override { return {}; }
    int GetRenderDPI() const override { return kMonitorDPI; }
    void SetRenderSize(QSize, int) override { }
    RenderResult Render(bool) override { return RenderResult::NothingToDo; }
    RenderResult FilterInto(
        IBitmapBuffer&, bool, const std::vector<std::shared_ptr<IFilterSetting>>&, int) override
    {
        return RenderResult::Failed;
    }
    bool UsesFilterThread() const override { return false; }
    bool IsUpToDate() const override { return true; }
    void Paint(QPainter&) override { }
    void ViewPortChanged(IViewPort&) override { }
    void Invalidate() override { }
    void ReleaseMemory() override { }
    void ReleaseBuffers() override { }
    void Lock() override { }
    bool TryLock() override { return true; }
    void Unlock() override { }
    void SaveState() override { ++savedStates; }
    void LoadState() override { ++loadedStates; }
    void InitDestroy() override { destroying = true; }
    bool IsDestroying() const override { return destroying; }

    std::shared_ptr<IFilterSetting> FindSetting(std::string_view) const override { return transformation; }
    void PutSetting(const std::shared_ptr<IFilterSetting>& setting) override { transformation = setting; }
    void RemoveSetting(std::string_view) override { }
    std::vector<std::shared_ptr<IFilterSetting>> GetSettings() const override { return {}; }
};

class FakeViewFactory : public IViewFactory
{
public:
    QString GetServiceName() const override { return QStringLiteral("Test views"); }
    int Accepts(const IDataItem&) const override { return 1; }
    std::shared_ptr<IViewItem> CreateViewItem(const std::shared_ptr<IDataItem>& item, int) override
    {
        return std::make_shared<FakeView>(item);
    }
};

// Remembers what it was told.
class FakeArea : public ISeriesArea
{
public:
    QStringList events;

    QWidget* GetWidget() override { return nullptr; }
    ISeriesGrid* GetSeriesGrid() const override { return nullptr; }
    int GetIndex() const override { return 0; }
    int GetViewPortCount() const override { return 0; }
    IViewPort* GetViewPort(int) const override { return nullptr; }
    std::vector<std::shared_ptr<IViewItem>> GetViews() const override { return {}; }
    bool IsEmpty() const override { return !connection; }
    bool IsUpdating() const override { return false; }
    std::shared_ptr<ISeries2SAConnection> GetConnection() const override { return connection; }
    void AttachConnection(const std::shared_ptr<ISeries2SAConnection>& newConnection) override
    {
        connection = newConnection;
        events << (connection ? "attached" : "empty");
    }
    void ViewAdded(int index) override { events << QStringLiteral("added %1").arg(index); }
    void ViewRemoved(int index) override { events << QStringLiteral("removed %1").arg(index); }
    void ViewsChanged() override { events << "changed"; }
    void ViewsCleared() override { events << "cleared"; }
    void SetLayout(int, int) override { }
    void Rebuild() override { }
    void RefreshViewItems() override { }
    void Clear() override { }
    void Stop() override { }

private:
    std::shared_ptr<ISeries2SAConnection> connection;
};
