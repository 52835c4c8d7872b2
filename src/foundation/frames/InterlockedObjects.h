// The pixels of every frame of a picture, shared by the loaders, the filter thread and the windows.
#pragma once

#include "interfaces/DataItem.h"

#include <mutex>
#include <vector>

// Base of all image items: keeps the decoded pixels and the display buffer of each frame. Decoded pixels are
// pinned by LoadBuffer and stay; after AdoptBuffer they go with their last holder, unless LoadBuffer takes
// them back before. Every function may be called from any thread; a frame outside the range has nothing and
// does nothing.
class TInterlockedObjects : public IImageItem, public IImageItemEx
{
public:
    explicit TInterlockedObjects(int frameCount);

    int GetFrameCount() const override { return static_cast<int>(m_frames.size()); }
    std::int64_t GetPixelMemorySize() const override;

    ConstPixelBlockPtr AcquireBuffer(int frame) const override;
    void LoadBuffer(int frame) override;
    void AdoptBuffer(int frame) override;
    std::shared_ptr<IImgBuffer> GetImageBuffer(int frame) override;
    void ClearBufferIntf(int frame) override;
    TAcquisitionStatus GetAcquisitionStatus(int frame) const override;

    PixelRange GetPixelRange(int frame) const override;
    void SetPixelRange(int frame, PixelRange range) override;

    // Pictures without a header tell nothing.
    FrameFacts GetFrameFacts(int) const override { return {}; }
    double GetSlicePosition(int) const override { return -1; }

protected:
    // Decodes a frame into a new block, laid out as GetPixelDescription says. Called without a lock, by one
    // thread at a time for each frame. A codec failure is final, any other is tried again at the next
    // LoadBuffer.
    virtual TAcquisitionStatus LoadFrame(int frame, PixelBlockPtr& pixels) = 0;

private:
    struct Frame
    {
        mutable std::mutex mutex;
        ConstPixelBlockPtr pinned;
        std::weak_ptr<const TPixelBlock> managed;
        std::shared_ptr<IImgBuffer> display;
        PixelRange range;
        TAcquisitionStatus status = TAcquisitionStatus::acqUnloaded;
        bool loading = false;

        ConstPixelBlockPtr Pixels() const { return pinned ? pinned : managed.lock(); }
        void Adopt();
    };

    const Frame* FindFrame(int index) const;
    Frame* FindFrame(int index) { return const_cast<Frame*>(std::as_const(*this).FindFrame(index)); }
    TAcquisitionStatus LoadFrameGuarded(int index, PixelBlockPtr& pixels);

    std::vector<Frame> m_frames;
};
