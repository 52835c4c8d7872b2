#include "data/buffers/PooledBuffers.h"

#include <atomic>

namespace {

int NextSerialNumber()
{
    static std::atomic<int> last = 0;
    return ++last;
}

using BlockOwner = std::shared_ptr<TPixelBlock>;

// The image keeps its block alive, so that a copy of the image outlives the buffer.
QImage ImageOver(const BlockOwner& block, int width, int height)
{
    auto owner = std::make_unique<BlockOwner>(block);
    const auto release = [](void* pointer) { delete static_cast<BlockOwner*>(pointer); };
    QImage image(block->Bytes().data(), width, height, qsizetype{width} * 4, QImage::Format_RGB32, release,
        owner.get());
    if (image.isNull())
        throw std::bad_alloc();
    owner.release(); // the image deletes it
    return image;
}

}

template <class Interface>
TPooledBuffer<Interface>::TPooledBuffer(int width, int height, std::int64_t size)
    : m_block(std::make_shared<TPixelBlock>(static_cast<std::size_t>(size)))
    , m_width(width)
    , m_height(height)
    , m_serialNumber(NextSerialNumber())
{
}

TImgBuffer::TImgBuffer(int width, int height, int bytesPerPixel)
    : TPooledBuffer(width, height, std::int64_t{width} * height * bytesPerPixel)
    , m_bytesPerPixel(bytesPerPixel)
{
}

std::span<std::uint8_t> TImgBuffer::GetMemory()
{
    return m_block->Bytes().first(static_cast<std::size_t>(GetSize()));
}

void TImgBuffer::SetGeometry(int width, int height)
{
    m_width = width;
    m_height = height;
}

TBitmapBuffer::TBitmapBuffer(int width, int height)
    : TPooledBuffer(width, height, std::int64_t{width} * height * 4)
    , m_image(ImageOver(m_block, width, height))
{
}

// Painting on an image of which someone holds a copy gives it new memory, so the image is asked each time;
// constBits leaves it as it is, for readers in several threads.
std::span<std::uint8_t> TBitmapBuffer::GetMemory()
{
    return {const_cast<std::uint8_t*>(m_image.constBits()), static_cast<std::size_t>(GetSize())};
}
