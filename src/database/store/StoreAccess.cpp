/*
 * Lets one thread at a time change the images of a database, in two stages: threads of this
 * program queue at a mutex for each database, and the one that gets through locks the store over
 * its connection. ChangeImages rests on WithStoreAccess and that on TStoreAccess, so a change runs
 * in a transaction within the lock, and listeners are told after both have ended.
 */
#include "database/store/StoreAccess.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/correct/FileExchange.h"
#include "database/store/StoreChanges.h"
#include "frame/config/folders/DatabaseName.h"

namespace {

using Clock = std::chrono::steady_clock;

// Both stages share it: after 15 seconds at the mutex, 5 are left for the lock of the store.
constexpr std::chrono::seconds kPatience(20);

std::atomic<bool> s_mayWait = true;

std::shared_ptr<std::timed_mutex> MutexOf(const QString& databaseName)
{
    static std::mutex mutex;
    static std::map<QString, std::shared_ptr<std::timed_mutex>> mutexes;
    const std::lock_guard lock(mutex);
    auto& found = mutexes[ParseDatabaseName(databaseName).Text()];
    if (!found)
        found = std::make_shared<std::timed_mutex>();
    return found;
}

// Tries for a second at a time: meanwhile the program may have begun to end.
void TakeUntil(Clock::time_point end, const std::function<bool(Clock::time_point)>& take)
{
    // Tries at least once, even when the end has passed. Once waiting is forbidden, the next
    // failed try ends it, after about a second.
    while (!take(std::min(end, Clock::now() + std::chrono::seconds(1))))
        if (!s_mayWait || Clock::now() >= end)
            throw EStoreBusy();
}

}

void AllowStoreWaits(bool areAllowed)
{
    s_mayWait = areAllowed;
}

TStoreAccess::TStoreAccess(const QString& databaseName)
    : m_mutex(MutexOf(databaseName))
{
    const auto end = Clock::now() + kPatience;
    TakeUntil(end, [&](Clock::time_point until) {
        m_guard = std::unique_lock(*m_mutex, until);
        return m_guard.owns_lock();
    });
    m_connection = ::GetConnection(databaseName);
    TakeUntil(end, [&](Clock::time_point until) {
        try {
            m_connection->LockStore(until);
            return true;
        } catch (const EStoreBusy&) {
            return false;
        }
    });
    TFileExchange::UndoInterrupted(m_connection, databaseName);
}

TStoreAccess::~TStoreAccess()
{
    // Must come first: the members then go in reverse order, the connection before the mutex that
    // admits the next thread.
    m_connection->UnlockStore();
}

void WithStoreAccess(
    const QString& databaseName, const std::function<void(const IConnection& connection)>& work)
{
    constexpr int kTries = 3;
    for (int tries = 1;; ++tries) {
        try {
            const TStoreAccess access(databaseName);
            work(access.GetConnection());
            return;
        } catch (const EDataBaseError& error) {
            // The access has ended by now, so each try locks anew. The work may run three times
            // and must bear that; the third error goes to the caller.
            if (tries == kTries || !(error.IsDuplicate() || error.IsConflict() || error.IsConnectionLost()))
                throw;
        }
    }
}

void ChangeImages(const QString& databaseName,
    const std::function<void(const IConnection& connection, TSqlTransaction& transaction)>& change)
{
    WithStoreAccess(databaseName, [&](const IConnection& connection) {
        TSqlTransaction transaction(connection);
        change(connection, transaction);
    });
    TellImagesChanged();
}
