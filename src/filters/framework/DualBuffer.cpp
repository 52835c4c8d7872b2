/*
 * Passes finished pictures from a writer to readers. AcquireBuffers locks a buffer for writing,
 * and FinishWrite publishes or drops it; BeginRead hands out the latest picture and EndRead gives
 * it back. The mutex guards only the bookkeeping, while each buffer's own sync keeps readers and
 * writers of its pixels apart.
 */
#include "filters/framework/DualBuffer.h"

#include "platform/Exception.h"

#include <algorithm>

namespace {

Exception NotLocked()
{
    return Exception(QStringLiteral("TDualBuffer.Unlock LockCounter underun....."));
}

}

TDualBuffer::TDualBuffer(std::string_view kind, bool doubleBuffered, const QString& name)
    : m_kind(kind)
    , m_doubleBuffered(doubleBuffered)
    , m_name(name)
{
}

void TDualBuffer::SetOnAllocBuffer(std::function<std::shared_ptr<IImgBuffer>(IDualBuffer&)> event)
{
    m_onAllocBuffer = std::move(event);
}

std::shared_ptr<IImgBuffer> TDualBuffer::BufferToWrite()
{
    if (!m_doubleBuffered) {
        // A single-buffered pair goes on with its finished picture, and asks for a new buffer only
        // when there is none.
        const std::lock_guard lock(m_mutex);
        if (m_image)
            return m_image;
    }
    if (!m_onAllocBuffer)
        throw Exception(QStringLiteral("OnAllocBuffer not Assigned!"));
    auto buffer = m_onAllocBuffer(*this);
    if (!buffer)
        throw Exception(QStringLiteral("TDualBuffer.AcquireBuffers: buffer = nil"));
    return buffer;
}

std::shared_ptr<IImgBuffer> TDualBuffer::AcquireBuffers()
{
    {
        const std::lock_guard lock(m_mutex);
        // Cleared before a buffer is sought, so that an Invalidate during the wait for it still
        // counts against this write.
        m_outdated = false;
    }
    auto buffer = BufferToWrite();
    // Waits outside the mutex: readers need the mutex in EndRead to let go of the buffer.
    buffer->GetSync().BeginWrite();
    const std::lock_guard lock(m_mutex);
    m_written = buffer;
    return buffer;
}

void TDualBuffer::FinishWrite(bool successful)
{
    std::shared_ptr<IImgBuffer> written;
    std::shared_ptr<IImgBuffer> dropped; // goes back to its pool outside the lock
    {
        const std::lock_guard lock(m_mutex);
        if (!m_written)
            throw NotLocked();
        written = std::move(m_written);
        if (successful && !m_outdated)
            dropped = std::exchange(m_image, written);
        else if (!m_doubleBuffered)
            dropped = std::move(m_image); // the write has spoilt the only picture
    }
    // Comes after m_image is settled, so that a reader who waited for this write finds out whether
    // its picture still stands.
    written->GetSync().EndWrite();
}

std::shared_ptr<IImgBuffer> TDualBuffer::BeginRead()
{
    for (;;) {
        std::shared_ptr<IImgBuffer> buffer;
        {
            const std::lock_guard lock(m_mutex);
            buffer = m_image;
        }
        if (!buffer)
            return nullptr;
        buffer->GetSync().BeginRead(); // may wait for a writer that abandons the picture
        {
            const std::lock_guard lock(m_mutex);
            // A double-buffered reader may keep a picture that has since been replaced. A
            // single-buffered one starts over, because the write may have been abandoned and its
            // pixels spoilt.
            if (m_doubleBuffered || m_image == buffer) {
                m_readers.push_back({std::this_thread::get_id(), buffer});
                return buffer;
            }
        }
        buffer->GetSync().EndRead();
    }
}

void TDualBuffer::EndRead()
{
    std::shared_ptr<IImgBuffer> buffer;
    {
        const std::lock_guard lock(m_mutex);
        // Searched from the back, so nested reads of one thread end in reverse order.
        const auto mine = std::find_if(m_readers.rbegin(), m_readers.rend(),
            [](const Reader& r) { return r.thread == std::this_thread::get_id(); });
        if (mine == m_readers.rend())
            throw NotLocked();
        buffer = std::move(mine->buffer);
        // The base of a reverse iterator lies one element further on, hence the step before
        // converting.
        m_readers.erase(std::next(mine).base());
    }
    buffer->GetSync().EndRead();
}

bool TDualBuffer::HasImage() const
{
    const std::lock_guard lock(m_mutex);
    return m_image != nullptr;
}

void TDualBuffer::Invalidate()
{
    std::shared_ptr<IImgBuffer> dropped;
    {
        const std::lock_guard lock(m_mutex);
        dropped = std::move(m_image);
        // Keeps a write that is already running from publishing its picture when it ends.
        m_outdated = true;
    }
    IncChangeCount();
}
