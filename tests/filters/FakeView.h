// A view, an image and pixel memory for tests of single filters.
#pragma once

#include "filters/framework/FilterSettingsList.h"
#include "interfaces/DataItem.h"
#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"

// Starts filled with a pattern, as pooled memory does, so that pixels nobody wrote are found.
class FakeBuffer : public IBitmapBuffer
{
public:
    static constexpr std::uint8_t kPattern = 0xA5;

    FakeBuffer(int width, int height, int bytesPerPixel)
        : m_image(bytesPerPixel == 4 ? QImage(width, height, QImage::Format_RGB32) : QImage())
        , m_bytes(bytesPerPixel == 4 ? 0 : std::size_t(width) * height * bytesPerPixel)
        , m_width(width)
        , m_height(height)
        , m_bytesPerPixel(bytesPerPixel)
    {
        std::ranges::fill(GetMemory(), kPattern);
    }

    TMultiReadExclusiveWriteSync& GetSync() override { return m_sync; }
    std::int64_t GetSize() const override { return std::int64_t{GetLineSize()} * m_height; }
    std::span<std::uint8_t> GetMemory() override
    {
        return {m_image.isNull() ? m_bytes.data() : m_image.bits(), static_cast<std::size_t>(GetSize())};
    }
    QString GetName() const override { return m_name; }
    void SetName(const QString& name) override { m_name = name; }
    int GetSerialNumber() const override { return 0; }
    int GetWidth() const override { return m_width; }
    int GetHeight() const override { return m_height; }
    int GetBytesPerPixel() const override { return m_bytesPerPixel; }
    int GetLineSize() const override { return m_width * m_bytesPerPixel; }
    QImage& GetImage() override { return m_image; }

private:
    TMultiReadExclusiveWriteSync m_sync;
    QImage m_image;
    std::vector<std::uint8_t> m_bytes;
    int m_width;
    int m_height;
    int m_bytesPerPixel;
    QString m_name;
};

class FakeView : public IViewItem
{
public:
    explicit FakeView(std::shared_ptr<const TFilterCategoryMap> map = std::make_shared<TFilterCategoryMap>())
        : m_settings(std::move(map))
    {
    }

    TFilterSettingsList& Settings() { return m_settings; }

    std::shared_ptr<IImageItem> image;
    IViewPort* viewPort = nullptr;
    ISeriesArea* owner = nullptr;
    QSize renderSize;

    int GetID() const override { return 1; }
    std::shared_ptr<IDataItem> GetDataItem() const override { return image; }
    std::shared_ptr<IImageItem> GetImageItem() const override { return image; }
    int GetFrameIndex() const override { return m_frame; }
    void SetFrameIndex(int frame) override { m_frame = frame; }
    IViewPort* GetViewPort() const override { return viewPort; }
    void SetViewPort(IViewPort* newViewPort) override { viewPort = newViewPort; }
    ISeriesArea* GetOwner() const override { return owner; }
    void SetOwner(ISeriesArea* area) override { owner = area; }
    int GetSortKey() const override { return 0; }
    void SetSortKey(int) override { }
    bool GetSelected() const override { return false; }
    void SetSelected(bool) override { }
    IFilterSettingsList& GetFilterSettings() const override { return m_settings; }
    std::shared_ptr<const TTransformInfo> GetTransformInfo() const override { return m_transform; }
    void SetTransformInfo(std::shared_ptr<const TTransformInfo> info) override
    {
        m_transform = std::move(info);
    }
    bool GetHighlighted() const override { return m_highlighted; }
    void SetHighlighted(bool highlighted) override { m_highlighted = highlighted; }
    bool GetStateLoaded() const override { return m_stateLoaded; }
    void SetStateLoaded(bool loaded) override { m_stateLoaded = loaded; }
    QSize GetRenderSize() const override { return renderSize; }
    int GetRenderDPI() const override { return kMonitorDPI; }
    void SetRenderSize(QSize size, int) override { renderSize = size; }
    RenderResult Render(bool) override { return RenderResult::NothingToDo; }
    RenderResult FilterInto(
        IBitmapBuffer&, bool, const std::vector<std::shared_ptr<IFilterSetting>>&, int) override
    {
        return RenderResult::Failed;
    }
    bool UsesFilterThread() const override { return false; }
    bool IsUpToDate() const override { return !m_settings.HasPendingWork(); }
    void Paint(QPainter&) override { }
    void ViewPortChanged(IViewPort&) override { }
    void Invalidate() override { }
    void ReleaseMemory() override { }
    void ReleaseBuffers() override { }
    void Lock() override { }
    bool TryLock() override { return true; }
    void Unlock() override { }
    void SaveState() override { }
    void LoadState() override { }
    void InitDestroy() override { }
    bool IsDestroying() const override { return false; }

private:
    mutable TFilterSettingsList m_settings;
    std::shared_ptr<const TTransformInfo> m_transform = std::make_shared<TTransformInfo>();
    int m_frame = 0;
    bool m_highlighted = false;
    bool m_stateLoaded = false;
};
