/*
 * Opens one Firebird connection through Qt's QIBASE driver and closes it again. The constructor
 * logs what happens and turns a database error from Connect into EViewerDB, so an object that
 * exists has been opened successfully. The name decides who locks the store: a file guard for an
 * embedded database, a lock made on the open connection for a server.
 */
#include "database/connection/ViewerDM2.h"

#include "database/connection/DataBaseError.h"
#include "database/connection/ServerSockets.h"
#include "database/connection/SilentHolder.h"
#include "foundation/services/Log.h"
#include "frame/config/folders/DatabaseName.h"

#include <QSqlDriver>
#include <QSqlError>
#include <QThread>

namespace {

void LogDatabase(const QString& text, LogLevel level)
{
    LogMessage(QString(), QStringLiteral("Database"), text, level);
}

QString Quoted(const QString& text)
{
    return u'"' + text + u'"';
}

QString NewConnectionName()
{
    // Qt finds connections by name, and a second one under the same name would replace the first.
    // The counter is atomic as connections may be made in several threads.
    static std::atomic<int> count = 0;
    return QStringLiteral("IBConnection%1").arg(++count);
}

std::atomic<bool> s_running = false; // a connection of this process has succeeded

// A program that is killed while it sets up the memory which it shares with others leaves it empty, until the
// system has closed the last of its files.
bool IsBeingTidiedUp(const QSqlError& error)
{
    return error.databaseText().contains(QLatin1String("inconsistent lock table"));
}

}

TViewerDM2::TViewerDM2(const QString& databaseName, const DatabaseAccount& account)
    : m_databaseName(databaseName)
{
    if (!s_running)
        LogDatabase(QStringLiteral("Starting Database Service ... (%1)").arg(Quoted(databaseName)),
            LogLevel::Information);
    if (databaseName.isEmpty()) {
        LogDatabase(
            QStringLiteral("Database not found. DB-Function not available. (%1)").arg(Quoted(databaseName)),
            LogLevel::Error);
        throw EViewerDB(QStringLiteral("Database not found. (%1)").arg(Quoted(databaseName)));
    }
    try {
        Connect(account);
    } catch (const EDataBaseError& error) {
        LogDatabase(QStringLiteral("Error while connecting to Database. (%1)").arg(Quoted(databaseName))
                + error.Message(),
            CanOpenDatabases() ? LogLevel::Error : LogLevel::Information);
        throw EViewerDB(QStringLiteral("Error while connecting to Database - ") + error.Message());
    }
    if (!s_running.exchange(true))
        LogDatabase(QStringLiteral("Database Service running..."), LogLevel::Information);
}

void TViewerDM2::Connect(const DatabaseAccount& account)
{
    PrepareFirebird();
    const DatabaseName name = ParseDatabaseName(m_databaseName);
    if (name.IsEmbedded())
        m_guard.emplace(name.path);
    m_connection = QSqlDatabase::addDatabase(QStringLiteral("QIBASE"), NewConnectionName());
    m_connection.setDatabaseName(name.Text());
    m_connection.setUserName(account.user);
    m_connection.setPassword(account.password);
    constexpr int kTries = 20;
    constexpr int kPause = 100; // milliseconds
    // Only the error that passes by itself is worth waiting for; others end the loop at once. At
    // worst there are 20 attempts with 19 pauses between them, so 1.9 seconds of waiting.
    for (int tries = 1; !m_connection.open() && tries < kTries && IsBeingTidiedUp(m_connection.lastError());
         ++tries)
        QThread::msleep(kPause);
    if (m_connection.isOpen()) {
        if (!name.IsEmbedded())
            LimitSilence(name);
        return;
    }
    // The destructor doesn't run when the constructor throws, so the cleanup is done here too.
    // Error and name are read first, as both are gone with the handle, and the handle is dropped
    // before removeDatabase, which wants no copy of it in use.
    const QSqlError error = m_connection.lastError();
    const QString connectionName = m_connection.connectionName();
    m_connection = {};
    QSqlDatabase::removeDatabase(connectionName);
    throw EDataBaseError(error.databaseText().isEmpty() ? error.text() : error.databaseText());
}

TViewerDM2::~TViewerDM2()
{
    const QString connectionName = m_connection.connectionName();
    m_connection = {};
    QSqlDatabase::removeDatabase(connectionName);
}

void TViewerDM2::LockStore(std::chrono::steady_clock::time_point until)
{
    if (m_guard) {
        m_guard->LockStore(until);
        return;
    }
    try {
        m_serverLock.emplace(m_connection, until);
    } catch (const EStoreBusy&) {
        EndSilentHolder(m_connection);
        throw;
    } catch (const EDataBaseError& error) {
        if (error.IsConnectionLost())
            SetLost();
        throw;
    }
}

void TViewerDM2::UnlockStore()
{
    if (m_guard)
        m_guard->UnlockStore();
    m_serverLock.reset();
}

void TViewerDM2::LeaveThread()
{
    // Qt lets only the thread that an object lives in push it away. An object without a thread may
    // be taken by whoever calls, which is why EnterThread works only after this.
    m_connection.driver()->moveToThread(nullptr);
}

void TViewerDM2::EnterThread()
{
    m_connection.driver()->moveToThread(QThread::currentThread());
}
