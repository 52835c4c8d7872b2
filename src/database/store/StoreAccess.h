#pragma once

#include "database/connection/SqlQuery.h"

#include <functional>
#include <mutex>

// Sole access of a thread to the images of a database, among all threads, programs and machines that store or
// delete them. Others go on reading. Keep it short: they wait, and give up after some seconds.
class TStoreAccess
{
public:
    // Raises EStoreBusy.
    explicit TStoreAccess(const QString& databaseName);
    ~TStoreAccess();
    TStoreAccess(const TStoreAccess&) = delete;
    TStoreAccess& operator=(const TStoreAccess&) = delete;

    const IConnection& GetConnection() const { return m_connection; }

private:
    std::shared_ptr<std::timed_mutex> m_mutex;
    std::unique_lock<std::timed_mutex>
        m_guard; // threads of this program queue here and keep no connection meanwhile
    IConnection m_connection;
};

// Whether threads may wait for others that store. They may not when the program ends, or nobody could close
// it.
void AllowStoreWaits(bool areAllowed);

// Does the work with sole access, and does it again when somebody else changed the same rows meanwhile, or
// when the server was away.
void WithStoreAccess(
    const QString& databaseName, const std::function<void(const IConnection& connection)>& work);

// Likewise, in a transaction that the function commits.
void ChangeImages(const QString& databaseName,
    const std::function<void(const IConnection& connection, TSqlTransaction& transaction)>& change);
