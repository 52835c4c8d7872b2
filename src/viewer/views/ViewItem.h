// The base of all displayed images.
#pragma once

#include "interfaces/TransformInfo.h"
#include "interfaces/ViewItem.h"
#include "viewer/views/BufferChain.h"

#include <atomic>
#include <mutex>
#include <thread>

// The resolution that the settings name for this monitor. Texts grow with it; on small screens that would
// leave no room for the image, so there the setting is replaced.
int ReadMonitorDPI();

// The lock of the view is that of its buffer chain: who renders it holds it. The main thread doesn't wait for
// a long rendering; a new size then takes effect when the lock is released.
class TViewItem : public IViewItem, public std::enable_shared_from_this<TViewItem>
{
public:
    TViewItem(std::shared_ptr<IDataItem> item, int frame);

    int GetID() const override { return m_id; }
    std::shared_ptr<IDataItem> GetDataItem() const override;
    std::shared_ptr<IImageItem> GetImageItem() const override;
    int GetFrameIndex() const override { return m_frame; }
    void SetFrameIndex(int frame) override;

    IViewPort* GetViewPort() const override;
    void SetViewPort(IViewPort* viewPort) override;
    ISeriesArea* GetOwner() const override { return m_owner; }
    void SetOwner(ISeriesArea* owner) override { m_owner = owner; }
    int GetSortKey() const override { return m_sortKey; }
    void SetSortKey(int key) override;
    bool GetSelected() const override { return m_selected; }
    void SetSelected(bool selected) override { m_selected = selected; }
    bool IsViewPortActive() const override { return m_viewPortActive; }
    void SetViewPortActive(bool active) override { m_viewPortActive = active; }

    IFilterSettingsList& GetFilterSettings() const override;
    std::shared_ptr<const TTransformInfo> GetTransformInfo() const override;
    void SetTransformInfo(std::shared_ptr<const TTransformInfo> info) override;
    bool GetHighlighted() const override { return m_highlighted && !FindGuest(); }
    void SetHighlighted(bool highlighted) override { m_highlighted = highlighted; }
    bool GetStateLoaded() const override { return m_stateLoaded && !FindGuest(); }
    void SetStateLoaded(bool loaded) override { m_stateLoaded = loaded; }

    QSize GetRenderSize() const override;
    int GetRenderDPI() const override;
    void SetRenderSize(QSize size, int dpi = kMonitorDPI) override;

    RenderResult Render(bool force = false) override;
    bool IsForScreen() const override { return !FindGuest(); }
    bool IsUpToDate() const override { return m_chain->IsUpToDate(); }
    RenderResult FilterInto(IBitmapBuffer& target, bool withDrawings,
        const std::vector<std::shared_ptr<IFilterSetting>>& settings, int dpi) override;

    void Lock() override { m_sync.BeginWrite(); }
    bool TryLock() override { return m_sync.TryBeginWrite(); }
    void Unlock() override;

    void InitDestroy() override;
    bool IsDestroying() const override { return m_destroying; }

protected:
    TBufferChain& GetChain() const { return *m_chain; }
    // The size of the picture that is being rendered; a newer size comes with the next one.
    QSize GetPictureSize() const;
    // Paints the viewport again, from any thread; does nothing while there is none.
    void InvalidateViewPort();

private:
    struct RenderShape
    {
        QSize size{};
        int dpi = 0;

        bool operator==(const RenderShape&) const = default;
    };
    // A picture for others, made with its own size and settings. Only the thread that renders it sees these:
    // the user goes on working with the view meanwhile.
    struct Guest
    {
        RenderShape shape;
        TFilterSettingsList settings;
        std::shared_ptr<const TTransformInfo> transform;
    };

    Guest* FindGuest() const { return m_guestThread == std::this_thread::get_id() ? m_guest : nullptr; }

    // Buffers that follow the render size
    virtual void InvalidateBuffers() = 0;
    bool ApplyPendingSize(); // true when the size changed
    RenderResult FetchPixels();
    void HoldFrame(const std::shared_ptr<IImageItem>& image, int frame);

    const int m_id;
    const std::unique_ptr<TBufferChain> m_chain;
    TMultiReadExclusiveWriteSync m_sync;

    std::atomic<int> m_frame;
    std::atomic<int> m_sortKey = -99999;
    std::atomic<bool> m_selected = false;
    std::atomic<bool> m_viewPortActive = false;
    std::atomic<bool> m_highlighted = false;
    std::atomic<bool> m_stateLoaded = true;
    std::atomic<bool> m_destroying = false;
    ISeriesArea* m_owner = nullptr;          // main thread
    std::shared_ptr<const void> m_filmFrame; // main thread; keeps the shown frame of a film in memory

    Guest* m_guest = nullptr; // used by its thread only
    std::atomic<std::thread::id> m_guestThread;

    // Guards what follows. Never held while others are called, but for repaint requests.
    mutable std::mutex m_mutex;
    std::shared_ptr<IDataItem> m_item;
    IViewPort* m_viewPort = nullptr;
    std::shared_ptr<const TTransformInfo> m_transform = std::make_shared<TTransformInfo>();
    RenderShape m_shape;
    std::optional<RenderShape> m_pendingShape;
};

// Holds a view while it lives.
class ViewLock
{
public:
    explicit ViewLock(IViewItem& view)
        : m_view(view)
    {
        m_view.Lock();
    }
    ~ViewLock() { m_view.Unlock(); }
    ViewLock(const ViewLock&) = delete;
    ViewLock& operator=(const ViewLock&) = delete;

private:
    IViewItem& m_view;
};
