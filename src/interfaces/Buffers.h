// Pixel memory of the filter chain.
#pragma once

#include "interfaces/RegisteredInterface.h"
#include "platform/ReadWriteSync.h"

#include <QImage>

#include <functional>
#include <span>

class IBasicBuffer
{
public:
    virtual ~IBasicBuffer() = default;

    virtual TMultiReadExclusiveWriteSync& GetSync() = 0;
    virtual std::int64_t GetSize() const = 0; // bytes
    virtual std::span<std::uint8_t> GetMemory() = 0;
    virtual QString GetName() const = 0;
    virtual void SetName(const QString& name) = 0;
    virtual int GetSerialNumber() const = 0;
};

class IImgBuffer : public IBasicBuffer
{
public:
    virtual int GetWidth() const = 0;
    virtual int GetHeight() const = 0;
    virtual int GetBytesPerPixel() const = 0;
    virtual int GetLineSize() const = 0; // bytes from one row to the next

    std::span<std::uint8_t> GetScanLine(int row)
    {
        return GetMemory().subspan(static_cast<std::size_t>(row) * GetLineSize(), GetLineSize());
    }
    // The pixels of a row of a 16-bit buffer.
    std::span<std::uint16_t> GetWords(int row)
    {
        return {
            reinterpret_cast<std::uint16_t*>(GetScanLine(row).data()), static_cast<std::size_t>(GetWidth())};
    }
};

// A display bitmap, QImage::Format_RGB32. May be painted on in any thread that holds its write lock.
class IBitmapBuffer : public IImgBuffer
{
public:
    virtual QImage& GetImage() = 0;
};

// The pooled allocator of all buffers. Buffers return to the pool when their last user lets them go.
class IBufferAllocator : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{AD8DDD40-6E41-445E-87E5-87F2A35D14A5}";

    // Null when memory is short. The bytes are those of an earlier use: a buffer is written whole before it
    // is shown.
    virtual std::shared_ptr<IImgBuffer> AllocImgBuffer(int width, int height, int bytesPerPixel) = 0;
    virtual std::shared_ptr<IBitmapBuffer> AllocBitmapBuffer(int width, int height) = 0;

    virtual void ReleaseCachedBuffers() = 0;
    virtual std::int64_t GetBytesInUse() const = 0;
    virtual std::int64_t GetBytesCached() const = 0;
};

// A pair of buffers of which readers see one while the other is written.
class IDualBuffer
{
public:
    virtual ~IDualBuffer() = default;

    virtual std::string_view GetKind() const = 0; // one of bufferkind
    virtual QString GetName() const = 0;
    virtual bool IsDoubleBuffered() const = 0;

    // The event is called for the memory when that is needed.
    virtual void SetOnAllocBuffer(std::function<std::shared_ptr<IImgBuffer>(IDualBuffer&)> event) = 0;

    // The buffer to write; ends with EndWrite, which shows it to readers, or with AbandonWrite, which drops
    // it.
    virtual std::shared_ptr<IImgBuffer> AcquireBuffers() = 0;
    virtual void EndWrite() = 0;
    virtual void AbandonWrite() = 0;

    // Null when there is no finished picture; EndRead follows only a result.
    virtual std::shared_ptr<IImgBuffer> BeginRead() = 0;
    virtual void EndRead() = 0;

    virtual bool HasImage() const = 0; // a finished picture is there
    virtual void Invalidate() = 0;     // lets the memory go, as soon as nobody uses it

    // While the count is above zero, the content must be made again.
    virtual void IncChangeCount() = 0;
    virtual int ResetChangeCount() = 0;
    virtual bool IsUnchanged() const = 0;
};

// The roles of a view's buffers.
namespace bufferkind {
inline constexpr std::string_view Raw = "{995DB2A2-9D41-4827-99CD-72C36DD27E6C}"; // 16 bits, image size
inline constexpr std::string_view Second16Bit =
    "{F67DA773-3AB3-4EBD-9BA1-72AD419C4CA4}";                                         // 16 bits, view size
inline constexpr std::string_view Rgb = "{6E57752A-1986-4E6A-B204-0CB6081569BE}";     // bitmap, image size
inline constexpr std::string_view Overlay = "{69A312DC-6285-437B-98BE-F0849EF5C4D7}"; // bitmap, view size
inline constexpr std::string_view BackBuffer =
    "{B10E356C-1C9D-44FD-87E1-619C1463F8A8}"; // what the viewport paints
}
