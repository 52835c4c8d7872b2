// Pixel buffers on plain memory, for tests of code that gets them from the buffer allocator.
#pragma once

#include "interfaces/Buffers.h"

// Owns its bytes in a vector that keeps its size, so spans from GetMemory stay valid as long as
// the buffer lives. With 4 bytes per pixel the image is laid over the same bytes, and what is
// written to the memory shows in it; with other sizes the image is null.
class TestBuffer : public IBitmapBuffer
{
public:
    // New memory is full of a pattern, as that of a used pool.
    TestBuffer(int width, int height, int bytesPerPixel)
        : m_width(width)
        , m_height(height)
        , m_bytesPerPixel(bytesPerPixel)
        , m_memory(std::size_t(width) * height * bytesPerPixel, 0xAA)
        , m_image(
              bytesPerPixel == 4 ? QImage(m_memory.data(), width, height, QImage::Format_RGB32) : QImage())
    {
    }

    TMultiReadExclusiveWriteSync& GetSync() override { return m_sync; }
    std::int64_t GetSize() const override { return std::ssize(m_memory); }
    std::span<std::uint8_t> GetMemory() override { return m_memory; }
    QString GetName() const override { return m_name; }
    void SetName(const QString& name) override { m_name = name; }
    int GetSerialNumber() const override { return 0; }
    int GetWidth() const override { return m_width; }
    int GetHeight() const override { return m_height; }
    int GetBytesPerPixel() const override { return m_bytesPerPixel; }
    // Lines follow each other without padding: 5 pixels of 2 bytes take 10. At 4 bytes per pixel
    // this is also the line length that QImage assumes.
    int GetLineSize() const override { return m_width * m_bytesPerPixel; }
    QImage& GetImage() override { return m_image; }

private:
    TMultiReadExclusiveWriteSync m_sync;
    int m_width;
    int m_height;
    int m_bytesPerPixel;
    std::vector<std::uint8_t> m_memory;
    QString m_name;
    // Must stay declared after m_memory, because it is built from that memory's address and
    // doesn't own it.
    QImage m_image;
};

// Makes a new buffer for each request and keeps none, so there is nothing to release or count.
class TestBufferAllocator : public IBufferAllocator
{
public:
    QString GetServiceName() const override { return QStringLiteral("Test buffers"); }
    std::shared_ptr<IImgBuffer> AllocImgBuffer(int width, int height, int bytesPerPixel) override
    {
        return std::make_shared<TestBuffer>(width, height, bytesPerPixel);
    }
    std::shared_ptr<IBitmapBuffer> AllocBitmapBuffer(int width, int height) override
    {
        return std::make_shared<TestBuffer>(width, height, 4);
    }
    void ReleaseCachedBuffers() override { }
    std::int64_t GetBytesInUse() const override { return 0; }
    std::int64_t GetBytesCached() const override { return 0; }
};
