/*
 * Keeps counts of read and write locks under one mutex, which is held only while the counts are
 * tested or changed, not while a caller owns the lock. The Begin methods wait on one condition
 * until CanRead or CanWrite allows entry, then record it; the Try methods test once and give up.
 * Each End method undoes one entry and wakes the waiters.
 */
#include "platform/ReadWriteSync.h"

#include "platform/Exception.h"

void TMultiReadExclusiveWriteSync::BeginRead()
{
    const auto self = std::this_thread::get_id();
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [&] { return CanRead(self); });
    EnterRead(self);
}

bool TMultiReadExclusiveWriteSync::TryBeginRead()
{
    const auto self = std::this_thread::get_id();
    const std::lock_guard lock(m_mutex);
    if (!CanRead(self))
        return false;
    EnterRead(self);
    return true;
}

void TMultiReadExclusiveWriteSync::EndRead()
{
    const std::lock_guard lock(m_mutex);
    if (m_readCount == 0)
        throw Exception(QStringLiteral("MultiReadExclusiveWriteSync ReadCount underflow!"));
    // A read lock must be ended by the thread that began it, as the counts are kept by thread.
    const auto own = m_reads.find(std::this_thread::get_id());
    if (own == m_reads.end())
        throw Exception(QStringLiteral("MultiReadExclusiveWriteSync ThreadAccessError!"));

    if (--own->second == 0)
        m_reads.erase(own);
    --m_readCount;
    // Readers and writers wait on the same condition with different tests, so all must wake; a
    // single wake-up could reach one that still can't enter.
    m_changed.notify_all();
}

bool TMultiReadExclusiveWriteSync::BeginWrite()
{
    const auto self = std::this_thread::get_id();
    std::unique_lock lock(m_mutex);
    bool unchanged = true;
    m_changed.wait(lock, [&] {
        if (m_writeCount > 0 && m_writer != self)
            unchanged = false;
        return CanWrite(self);
    });
    EnterWrite(self);
    return unchanged;
}

bool TMultiReadExclusiveWriteSync::TryBeginWrite()
{
    const auto self = std::this_thread::get_id();
    const std::lock_guard lock(m_mutex);
    if (!CanWrite(self))
        return false;
    EnterWrite(self);
    return true;
}

void TMultiReadExclusiveWriteSync::EndWrite()
{
    const std::lock_guard lock(m_mutex);
    if (m_writeCount == 0)
        throw Exception(QStringLiteral("MultiReadExclusiveWriteSync WriteCount underflow!"));
    // Nested writes only count down; the last one gives up ownership.
    if (--m_writeCount == 0)
        m_writer = {};
    m_changed.notify_all();
}

bool TMultiReadExclusiveWriteSync::CanRead(std::thread::id self) const
{
    return m_writeCount == 0 || m_writer == self;
}

bool TMultiReadExclusiveWriteSync::CanWrite(std::thread::id self) const
{
    if (m_writeCount > 0 && m_writer != self)
        return false;
    const auto own = m_reads.find(self);
    // With two read locks of its own and two in total, a thread may write; one more from another
    // thread makes three, and it must wait.
    return m_readCount == (own == m_reads.end() ? 0 : own->second);
}

void TMultiReadExclusiveWriteSync::EnterRead(std::thread::id self)
{
    // A thread's first read creates its entry at zero.
    ++m_reads[self];
    ++m_readCount;
}

void TMultiReadExclusiveWriteSync::EnterWrite(std::thread::id self)
{
    m_writer = self;
    ++m_writeCount;
}
