/*
 * Finds the connection that holds the store's lock in Firebird's monitoring tables and ends it
 * once it has stood still too long. One call can't tell: each compares the holder with what the
 * last call saw, kept for each database in a static map under a mutex. Only repeated calls
 * therefore lead to an end.
 */
#include "database/connection/SilentHolder.h"

#include "foundation/services/Log.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QSqlError>
#include <QSqlQuery>

#include <map>
#include <mutex>

namespace {

constexpr std::chrono::minutes kLongestSilence(5); // the holder may be busy with thousands of files

struct Holder
{
    qint64 connection = 0;
    qint64 transaction = 0;
    qint64 reads = 0; // rises with all that the holder asks for
    bool operator==(const Holder&) const = default;
};

struct Silence
{
    Holder holder;
    std::chrono::steady_clock::time_point begin;
};

// Only the transactions that hold the lock have a time limit, among those of this program on all machines.
QSqlQuery FindHolder(const QSqlDatabase& connection)
{
    QSqlQuery query(connection);
    query.prepare(QStringLiteral(
        "SELECT att.MON$ATTACHMENT_ID, tra.MON$TRANSACTION_ID, io.MON$PAGE_FETCHES, att.MON$REMOTE_ADDRESS "
        "FROM MON$TRANSACTIONS tra JOIN MON$ATTACHMENTS att ON att.MON$ATTACHMENT_ID = tra.MON$ATTACHMENT_ID "
        "JOIN MON$IO_STATS io ON io.MON$STAT_ID = att.MON$STAT_ID "
        "WHERE tra.MON$LOCK_TIMEOUT > 0 AND att.MON$STATE = 0 AND att.MON$REMOTE_PROCESS LIKE ?"));
    // Compares only the end of the path, as the program may lie in another folder on each machine.
    query.addBindValue(u'%' + QFileInfo(QCoreApplication::applicationFilePath()).fileName());
    query.exec();
    return query;
}

}

bool EndSilentHolder(const QSqlDatabase& connection, std::chrono::steady_clock::time_point now)
{
    static std::mutex mutex;
    static std::map<QString, Silence> silences; // by database

    const std::lock_guard lock(mutex);
    Silence& silence = silences[connection.databaseName()];
    QSqlQuery found = FindHolder(connection);
    // A failed query has no row either and so counts as no holder: nothing is ended.
    const Holder holder = found.next()
        ? Holder{found.value(0).toLongLong(), found.value(1).toLongLong(), found.value(2).toLongLong()}
        : Holder();
    // Any difference starts the time anew. Seen with 500 reads at 10:00 and again at 10:04, the
    // holder stays; at 10:05 it is ended, but with 501 reads it gets another five minutes.
    if (holder != silence.holder)
        silence = {holder, now};
    if (holder == Holder() || now - silence.begin < kLongestSilence)
        return false;

    // Must be read before clear(), which drops the row.
    const QString address = found.value(3).toString().section(u'/', 0, 0); // without its port
    found.clear();
    QSqlQuery end(connection);
    const bool isEnded = end.exec(
        QStringLiteral("DELETE FROM MON$ATTACHMENTS WHERE MON$ATTACHMENT_ID = %1").arg(holder.connection));
    LogWarning(QStringLiteral("Database"),
        isEnded ? QStringLiteral("The workstation at %1 has lost its connection while it changed images. "
                                 "Others can change them again.")
                      .arg(address)
                : end.lastError().databaseText());
    // Also after a failure, so that the next attempt and its log entry come five minutes later at
    // the earliest.
    silence = {};
    return isEnded;
}
