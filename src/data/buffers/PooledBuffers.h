// The buffers that the pool makes.
#pragma once

#include "interfaces/Buffers.h"
#include "platform/PixelBlock.h"

// What all buffers share: memory, lock, name and number.
template <class Interface> class TPooledBuffer : public Interface
{
public:
    TMultiReadExclusiveWriteSync& GetSync() override { return m_sync; }
    std::int64_t GetSize() const override { return std::int64_t{this->GetLineSize()} * this->GetHeight(); }
    QString GetName() const override { return m_name; }
    void SetName(const QString& name) override { m_name = name; }
    int GetSerialNumber() const override { return m_serialNumber; }

    int GetWidth() const override { return m_width; }
    int GetHeight() const override { return m_height; }

    // Bytes held, which is more than the size after a reuse for a smaller picture.
    std::int64_t Capacity() const { return static_cast<std::int64_t>(m_block->Size()); }

protected:
    TPooledBuffer(int width, int height, std::int64_t size);

    std::shared_ptr<TPixelBlock> m_block;
    int m_width;
    int m_height;

private:
    TMultiReadExclusiveWriteSync m_sync;
    QString m_name;
    int m_serialNumber;
};

class TImgBuffer : public TPooledBuffer<IImgBuffer>
{
public:
    TImgBuffer(int width, int height, int bytesPerPixel);

    std::span<std::uint8_t> GetMemory() override;
    int GetBytesPerPixel() const override { return m_bytesPerPixel; }
    int GetLineSize() const override { return m_width * m_bytesPerPixel; }

    // Prepares the buffer for its next user. The memory must be large enough.
    void SetGeometry(int width, int height);

private:
    int m_bytesPerPixel;
};

class TBitmapBuffer : public TPooledBuffer<IBitmapBuffer>
{
public:
    TBitmapBuffer(int width, int height);

    std::span<std::uint8_t> GetMemory() override;
    int GetBytesPerPixel() const override { return 4; }
    int GetLineSize() const override { return m_width * 4; }
    QImage& GetImage() override { return m_image; }

private:
    QImage m_image;
};
