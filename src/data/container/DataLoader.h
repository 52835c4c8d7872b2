// Brings files into the data container without keeping the user waiting.
#pragma once

#include "data/container/ItemFiler.h"
#include "data/items/FactoryLookup.h"
#include "interfaces/DataContainer.h"
#include "platform/Worker.h"

// One thread makes items from files, one decodes single frames that views ask for. The main thread files the
// items and finds them a place on screen.
class TDataLoader : public IDataLoader
{
public:
    explicit TDataLoader(IDataContainer2& owner);
    ~TDataLoader() override;

    void Load(const LoadItem& item) override;
    void LoadFirst(const std::vector<LoadItem>& items) override;
    TAcquisitionStatus LoadNow(const LoadItem& item) override;
    std::shared_ptr<IDataItem> CreateDataItem(const QString& fileName) override;
    void LoadPixels(const std::shared_ptr<IImageItem>& image, int frame) override;

    void ClearQueue() override;
    void ClearPixelQueue() override { m_pixels.Clear(); }
    void CancelAll() override;
    void Shutdown() override;

    void SetOnItemLoaded(TItemFiler::ItemEvent event) override;

    // Pixels are decoded ahead up to certain shares of the machine's memory, which counts as being this large
    // from now on.
    void SetPhysicalMemory(std::int64_t bytes) { m_physicalMemory = bytes; }

private:
    struct FrameRequest
    {
        std::shared_ptr<IImageItem> image;
        int frame;
    };

    void LoadQueued(const LoadItem& item);
    TAcquisitionStatus LoadFile(LoadItem item);
    TAcquisitionStatus ReadFile(LoadItem item, bool wasRewritten = false);
    // The item counts as loaded as soon as one frame can be decoded: a film is worth showing then. Nothing
    // when no frame was tried.
    std::optional<TAcquisitionStatus> DecodeAhead(
        const LoadItem& item, const std::shared_ptr<IImageItem>& image) const;
    std::shared_ptr<IDataItem> CreateItem(LoadItem& item);
    bool HasRoomFor(const LoadItem& item, int frame) const;
    void File(const LoadItem& request, const std::shared_ptr<IDataItem>& item);
    void CallMainThread(const std::function<void()>& step);

    FactoryLookup m_factories;
    FactoryLookup m_singleFiles;
    TItemFiler m_filer;
    bool m_isCalled = false; // CallMainThread is waiting; used by the main thread only
    std::atomic<std::int64_t> m_physicalMemory;
    std::atomic<int> m_cancellations = 0;

    TWorker<LoadItem> m_headers;
    TWorker<FrameRequest> m_pixels;
};
