/*
 * Lets one holder at a time into a database's store: first a mutex shared per database name, then
 * the file's lock, or the server's where there is no file guard.
 */
#include "database/StoreAccess.h"

#include "frame/config/folders/DatabaseName.h"
#include "database/FixedConnectionPool.h"

namespace {

std::shared_ptr<std::mutex> MutexOf(const QString& databaseName)
{
    static std::mutex mutex;
    static std::map<QString, std::shared_ptr<std::mutex>> mutexes;
    const std::lock_guard lock(mutex);
    // Spellings that parse to the same text share one mutex.
    auto& found = mutexes[ParseDatabaseName(databaseName).Text()];
    if (!found)
        found = std::make_shared<std::mutex>();
    return found;
}

}

TStoreAccess::TStoreAccess(const QString& databaseName)
    : m_mutex(MutexOf(databaseName))
    , m_guard(*m_mutex)
    , m_connection(::GetConnection(databaseName))
{
    if (DatabaseFileGuard* file = m_connection->GetFileGuard())
        file->LockStore();
    else
        m_serverLock.emplace(m_connection->GetSQLConnection());
}

TStoreAccess::~TStoreAccess()
{
    // Runs before the members are destroyed, so the file is unlocked while the mutex is still
    // held.
    if (DatabaseFileGuard* file = m_connection->GetFileGuard())
        file->UnlockStore();
}
