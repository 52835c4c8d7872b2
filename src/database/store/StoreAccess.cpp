#include "database/store/StoreAccess.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/correct/FileExchange.h"
#include "database/store/StoreChanges.h"
#include "frame/config/folders/DatabaseName.h"

namespace {

constexpr std::chrono::seconds kPatience(20);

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

}

TStoreAccess::TStoreAccess(const QString& databaseName)
    : m_mutex(MutexOf(databaseName))
{
    const auto until = std::chrono::steady_clock::now() + kPatience;
    m_guard = std::unique_lock(*m_mutex, until);
    if (!m_guard)
        throw EStoreBusy();
    m_connection = ::GetConnection(databaseName);
    m_connection->LockStore(until);
    TFileExchange::UndoInterrupted(m_connection, databaseName);
}

TStoreAccess::~TStoreAccess()
{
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
