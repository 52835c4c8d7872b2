/*
 * Keeps UIDs in the order in which they came, behind a lock that each method holds while it works.
 */
#pragma once

#include <QStringList>

#include <mutex>

// UIDs without duplicates, for use in several threads at once.
class TUIDList
{
public:
    void Clear()
    {
        const std::lock_guard lock(m_mutex);
        m_uids.clear();
    }
    void Add(const QString& uid)
    {
        const std::lock_guard lock(m_mutex);
        // Test and addition share one lock; otherwise two threads could both add the same UID.
        if (!m_uids.contains(uid, Qt::CaseInsensitive))
            m_uids << uid;
    }
    void Remove(const QString& uid)
    {
        const std::lock_guard lock(m_mutex);
        m_uids.removeIf([&](const QString& other) { return other.compare(uid, Qt::CaseInsensitive) == 0; });
    }
    QStringList Get() const
    {
        const std::lock_guard lock(m_mutex);
        // A copy: the caller goes through it without the lock.
        return m_uids;
    }

private:
    mutable std::mutex m_mutex;
    QStringList m_uids;
};

using TTransferSyntaxList = TUIDList;
using TClassUIDList = TUIDList;
