// The buffers between the stages of a view's filter chain.
#pragma once

#include "interfaces/Buffers.h"

#include <atomic>
#include <mutex>
#include <thread>

// Readers keep the picture they began with; a finished write is what the next reader gets. A single-buffered
// pair has one buffer for both, for stages that draw on top of each other. One thread at a time writes: the
// holder of the view's lock.
class TDualBuffer : public IDualBuffer
{
public:
    TDualBuffer(std::string_view kind, bool doubleBuffered, const QString& name);

    std::string_view GetKind() const override { return m_kind; }
    QString GetName() const override { return m_name; }
    bool IsDoubleBuffered() const override { return m_doubleBuffered; }
    void SetOnAllocBuffer(std::function<std::shared_ptr<IImgBuffer>(IDualBuffer&)> event) override;

    std::shared_ptr<IImgBuffer> AcquireBuffers() override;
    void EndWrite() override { FinishWrite(true); }
    void AbandonWrite() override { FinishWrite(false); }

    std::shared_ptr<IImgBuffer> BeginRead() override;
    void EndRead() override;

    bool HasImage() const override;
    void Invalidate() override;

    void IncChangeCount() override { ++m_changeCount; }
    int ResetChangeCount() override { return m_changeCount.exchange(0); }
    bool IsUnchanged() const override { return m_changeCount == 0; }

private:
    struct Reader
    {
        std::thread::id thread;
        std::shared_ptr<IImgBuffer> buffer;
    };

    std::shared_ptr<IImgBuffer> BufferToWrite();
    void FinishWrite(bool successful);

    const std::string_view m_kind;
    const bool m_doubleBuffered;
    const QString m_name;
    std::function<std::shared_ptr<IImgBuffer>(IDualBuffer&)> m_onAllocBuffer;
    std::atomic<int> m_changeCount = 0;

    mutable std::mutex m_mutex;            // guards what follows, never held while pixels are worked on
    std::shared_ptr<IImgBuffer> m_image;   // the finished picture
    std::shared_ptr<IImgBuffer> m_written; // while a write runs
    bool m_outdated = false;               // invalidated since the write began
    std::vector<Reader> m_readers;
};

// Reads a dual buffer while it lives. Empty when the buffer holds no finished picture.
class BufferReader
{
public:
    explicit BufferReader(IDualBuffer& buffer)
        : m_buffer(buffer)
        , m_image(buffer.BeginRead())
    {
    }
    ~BufferReader()
    {
        if (m_image)
            m_buffer.EndRead();
    }
    BufferReader(const BufferReader&) = delete;
    BufferReader& operator=(const BufferReader&) = delete;

    IImgBuffer* Get() const { return m_image.get(); }
    explicit operator bool() const { return m_image != nullptr; }

private:
    IDualBuffer& m_buffer;
    std::shared_ptr<IImgBuffer> m_image;
};

// Writes a dual buffer. What isn't published before it goes is dropped, so that no half-written picture is
// ever seen.
class BufferWriter
{
public:
    explicit BufferWriter(IDualBuffer& buffer)
        : m_buffer(&buffer)
        , m_image(buffer.AcquireBuffers())
    {
    }
    ~BufferWriter()
    {
        if (m_buffer)
            m_buffer->AbandonWrite();
    }
    BufferWriter(const BufferWriter&) = delete;
    BufferWriter& operator=(const BufferWriter&) = delete;

    IImgBuffer& Get() const { return *m_image; }
    void Publish() { std::exchange(m_buffer, nullptr)->EndWrite(); }

private:
    IDualBuffer* m_buffer;
    std::shared_ptr<IImgBuffer> m_image;
};
