// The pool behind all pixel buffers of the filter chain.
#pragma once

#include "interfaces/Buffers.h"

// Rendering needs the same few large blocks again and again. Blocks that are let go are kept and handed out
// for the next picture of that size, until too many lie idle: then all of these are freed.
class TBufferAllocator : public IBufferAllocator
{
public:
    static constexpr std::int64_t kMaxCachedBitmapBytes = 30'000'000;
    static constexpr std::int64_t kMaxCachedBytes = 256 << 20; // bitmaps and others

    TBufferAllocator();
    ~TBufferAllocator() override; // buffers still in use stay valid

    QString GetServiceName() const override;

    std::shared_ptr<IImgBuffer> AllocImgBuffer(int width, int height, int bytesPerPixel) override;
    std::shared_ptr<IBitmapBuffer> AllocBitmapBuffer(int width, int height) override;

    void ReleaseCachedBuffers() override;
    std::int64_t GetBytesInUse() const override;
    std::int64_t GetBytesCached() const override;

private:
    class TPool;
    std::shared_ptr<TPool> m_pool;
};
