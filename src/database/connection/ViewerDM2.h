#pragma once

#include "database/connection/Firebird.h"
#include "platform/Exception.h"

#include <QSqlDatabase>

#include <chrono>
#include <memory>
#include <optional>

class EViewerDB : public Exception
{
    using Exception::Exception;
};

struct DatabaseAccount
{
    QString user = QStringLiteral("SYSDBA");
    QString password; // a file that the program opens itself needs none
};

// False in the viewer on a patient disc.
inline bool CanOpenDatabases()
{
    return QSqlDatabase::isDriverAvailable(QStringLiteral("QIBASE"));
}

// One open connection to an image database, for one thread at a time.
class TViewerDM2
{
public:
    // Raises EViewerDB.
    TViewerDM2(const QString& databaseName, const DatabaseAccount& account);
    ~TViewerDM2();
    TViewerDM2(const TViewerDM2&) = delete;
    TViewerDM2& operator=(const TViewerDM2&) = delete;

    const QString& GetDatabaseName() const { return m_databaseName; }
    const QSqlDatabase& GetSQLConnection() const { return m_connection; }

    // Only one connection to the database can have the lock, whatever program it belongs to. Waits, and
    // raises EStoreBusy in the end. The transaction that it protects begins later and ends earlier.
    void LockStore(std::chrono::steady_clock::time_point until);
    void UnlockStore();

    // Hands the connection over between threads: the one that has it lets go, then the other takes it.
    void LeaveThread();
    void EnterThread();

    // The number of the open transaction, 0 without one. For TSqlTransaction and TSqlQuery.
    int GetTransaction() const { return m_transaction; }
    void BeginTransaction() { m_transaction = ++m_transactionCount; }
    void EndTransaction() { m_transaction = 0; }

    // A lost connection to a server is not used again.
    void SetLost() { m_lost = true; }
    bool IsLost() const { return m_lost; }

private:
    void Connect(const DatabaseAccount& account);

    QString m_databaseName;
    std::optional<DatabaseFileGuard> m_guard; // of a file that the program opens itself
    std::optional<ServerStoreLock> m_serverLock;
    QSqlDatabase m_connection;
    int m_transaction = 0;
    int m_transactionCount = 0;
    bool m_lost = false;
};

// A connection from the pool. It goes back when the last copy goes.
using IConnection = std::shared_ptr<TViewerDM2>;
