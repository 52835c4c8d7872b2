/*
 * Hands out pixel buffers and takes them back for reuse. An allocation looks for a suitable idle
 * buffer, makes a new one if there is none, and wraps it in a shared pointer whose deleter returns
 * it to the pool. Idle buffers wait in two lists under one mutex; when they exceed a limit, both
 * lists are emptied. The deleters know the pool only weakly, so buffers in use may outlive the
 * allocator.
 */
#include "data/buffers/BufferAllocator.h"

#include "data/buffers/PooledBuffers.h"
#include "foundation/services/Log.h"
#include "platform/Exception.h"

#include <algorithm>

namespace {

constexpr int kMaxSide = 1 << 20; // keeps all products within 64 bits

std::int64_t ImageSize(int width, int height, int bytesPerPixel)
{
    if (width <= 0 || width > kMaxSide || height <= 0 || height > kMaxSide || bytesPerPixel <= 0)
        throw Exception(QStringLiteral("Invalid size: %1 x %2").arg(width).arg(height));
    // Widened before the first multiplication, which would otherwise be done in int.
    return std::int64_t{width} * height * bytesPerPixel;
}

void LogFailure(const char* kind, const std::exception& error)
{
    LogMessage(QStringLiteral("TBufferAllocator: "), QStringLiteral("Application"),
        QStringLiteral("Fatal Error while allocating new %1. \r%2")
            .arg(QLatin1String(kind), QString::fromUtf8(error.what())),
        LogLevel::Error);
}

}

// Must be owned by a shared_ptr: HandOut takes a weak pointer to the pool from it, and without an
// owner no buffer would find its way back.
class TBufferAllocator::TPool : public std::enable_shared_from_this<TPool>
{
public:
    std::shared_ptr<TImgBuffer> TakeImage(int width, int height, int bytesPerPixel)
    {
        const std::int64_t size = ImageSize(width, height, bytesPerPixel);
        std::unique_ptr<TImgBuffer> buffer = TakeBestFit(size, bytesPerPixel);
        // A reused buffer may have had other sides; only its capacity and its bytes per pixel were
        // compared.
        if (buffer)
            buffer->SetGeometry(width, height);
        else
            buffer = std::make_unique<TImgBuffer>(width, height, bytesPerPixel);
        return HandOut(std::move(buffer));
    }

    std::shared_ptr<TBitmapBuffer> TakeBitmap(int width, int height)
    {
        // Called only for its check of the sides; the result isn't needed.
        ImageSize(width, height, 4);
        // Width and height must match exactly, since the image inside a bitmap is made for one
        // size and can't be given another.
        std::unique_ptr<TBitmapBuffer> buffer = TakeCached(m_bitmaps, [&](const TBitmapBuffer& cached) {
            return cached.GetWidth() == width && cached.GetHeight() == height;
        });
        if (!buffer)
            buffer = std::make_unique<TBitmapBuffer>(width, height);
        return HandOut(std::move(buffer));
    }

    void ReleaseCachedBuffers()
    {
        // The buffers go with these lists, after the lock: giving back many megabytes takes a while.
        std::vector<std::unique_ptr<TImgBuffer>> images;
        std::vector<std::unique_ptr<TBitmapBuffer>> bitmaps;
        // Declared after the lists and so destroyed before them, which is what frees the buffers
        // outside the lock. Buffers in use are in neither list and aren't touched.
        const std::lock_guard lock(m_mutex);
        images.swap(m_images);
        bitmaps.swap(m_bitmaps);
        m_cachedBytes = 0;
    }

    std::int64_t BytesInUse() const { return m_bytesInUse; }
    std::int64_t BytesCached() const
    {
        const std::lock_guard lock(m_mutex);
        return m_cachedBytes;
    }

private:
    // The smallest buffer that fits and is at most 15 % larger than needed.
    std::unique_ptr<TImgBuffer> TakeBestFit(std::int64_t size, int bytesPerPixel)
    {
        const std::lock_guard lock(m_mutex);
        auto best = m_images.end();
        for (auto buffer = m_images.begin(); buffer != m_images.end(); ++buffer) {
            const std::int64_t capacity = (*buffer)->Capacity();
            // For 1000 x 1000 pixels of 2 bytes, 2,000,000 bytes are needed and a capacity of up
            // to 2,300,000 is accepted. Whole numbers avoid rounding.
            const bool fits = (*buffer)->GetBytesPerPixel() == bytesPerPixel && capacity >= size
                && capacity * 100 <= size * 115;
            if (fits && (best == m_images.end() || capacity < (*best)->Capacity()))
                best = buffer;
        }
        return best == m_images.end() ? nullptr : Take(m_images, best);
    }

    template <class Buffer, class Predicate>
    std::unique_ptr<Buffer> TakeCached(std::vector<std::unique_ptr<Buffer>>& cache, Predicate matches)
    {
        const std::lock_guard lock(m_mutex);
        const auto found = std::ranges::find_if(cache, [&](const auto& buffer) { return matches(*buffer); });
        return found == cache.end() ? nullptr : Take(cache, found);
    }

    // To be called with the mutex held, as it changes the list and the count of idle bytes
    // together.
    template <class Buffer>
    std::unique_ptr<Buffer> Take(std::vector<std::unique_ptr<Buffer>>& cache,
        typename std::vector<std::unique_ptr<Buffer>>::iterator position)
    {
        std::unique_ptr<Buffer> buffer = std::move(*position);
        cache.erase(position);
        m_cachedBytes -= buffer->Capacity();
        return buffer;
    }

    // The last user's release brings the buffer back, or frees it when the pool is gone.
    template <class Buffer> std::shared_ptr<Buffer> HandOut(std::unique_ptr<Buffer> buffer)
    {
        buffer->SetName({});
        // Counts the capacity, not the size asked for, so that TakeBack subtracts the same amount
        // even after a change of geometry.
        m_bytesInUse += buffer->Capacity();
        // If the shared pointer can't be created, the standard has it call this deleter, so the
        // buffer isn't lost and the count is put right.
        return {buffer.release(), [pool = this->weak_from_this()](Buffer* returned) {
                    std::unique_ptr<Buffer> owned(returned);
                    if (const auto home = pool.lock())
                        home->TakeBack(std::move(owned));
                }};
    }

    void TakeBack(std::unique_ptr<TImgBuffer> buffer)
    {
        m_bytesInUse -= buffer->Capacity();
        Keep(m_images, std::move(buffer));
    }

    void TakeBack(std::unique_ptr<TBitmapBuffer> buffer)
    {
        // Subtracted in any case, also when the bitmap isn't kept and is freed at the end of this
        // method.
        m_bytesInUse -= buffer->Capacity();
        // When somebody still holds a copy of the image, he would see what the next user draws.
        if (buffer->GetImage().isDetached())
            Keep(m_bitmaps, std::move(buffer));
    }

    template <class Buffer>
    void Keep(std::vector<std::unique_ptr<Buffer>>& cache, std::unique_ptr<Buffer> buffer)
    {
        {
            // The inner block ends the lock before ReleaseCachedBuffers, which locks the same
            // mutex and would wait for itself forever.
            const std::lock_guard lock(m_mutex);
            m_cachedBytes += buffer->Capacity();
            cache.push_back(std::move(buffer));
            // Three idle bitmaps of 12,000,000 bytes make 36,000,000, above the limit for bitmaps;
            // then all idle buffers go, images included.
            if (m_cachedBytes <= kMaxCachedBytes && CachedBitmapBytes() <= kMaxCachedBitmapBytes)
                return;
        }
        ReleaseCachedBuffers();
    }

    // To be called with the mutex held.
    std::int64_t CachedBitmapBytes() const
    {
        std::int64_t bytes = 0;
        for (const auto& bitmap : m_bitmaps)
            bytes += bitmap->Capacity();
        return bytes;
    }

    // Guards both lists and m_cachedBytes.
    mutable std::mutex m_mutex;
    std::vector<std::unique_ptr<TImgBuffer>> m_images;
    std::vector<std::unique_ptr<TBitmapBuffer>> m_bitmaps;
    std::int64_t m_cachedBytes = 0;
    // Atomic, because it is changed and read without the mutex.
    std::atomic<std::int64_t> m_bytesInUse = 0;
};

TBufferAllocator::TBufferAllocator()
    : m_pool(std::make_shared<TPool>())
{
}

TBufferAllocator::~TBufferAllocator() = default;

QString TBufferAllocator::GetServiceName() const
{
    return QStringLiteral("Buffer Allocation Unit");
}

// Returns null instead of throwing when the size is invalid or memory runs out, so callers have to
// check the result.
std::shared_ptr<IImgBuffer> TBufferAllocator::AllocImgBuffer(int width, int height, int bytesPerPixel)
{
    try {
        return m_pool->TakeImage(width, height, bytesPerPixel);
    } catch (const std::exception& error) {
        LogFailure("imgbuffer", error);
        return nullptr;
    }
}

std::shared_ptr<IBitmapBuffer> TBufferAllocator::AllocBitmapBuffer(int width, int height)
{
    try {
        return m_pool->TakeBitmap(width, height);
    } catch (const std::exception& error) {
        LogFailure("bitmapbuffer", error);
        return nullptr;
    }
}

void TBufferAllocator::ReleaseCachedBuffers()
{
    m_pool->ReleaseCachedBuffers();
}

std::int64_t TBufferAllocator::GetBytesInUse() const
{
    return m_pool->BytesInUse();
}

std::int64_t TBufferAllocator::GetBytesCached() const
{
    return m_pool->BytesCached();
}
