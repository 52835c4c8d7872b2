#pragma once

#include "database/connection/ViewerDM2.h"

#include <thread>

class EConnPoolException : public Exception
{
    using Exception::Exception;
};

// Open connections to the image databases, shared by all threads. Takes at most as many connections as it has
// places; who comes when all are in use waits.
class TFixedConnectionPool
{
public:
    using Clock = std::chrono::steady_clock;

    // Connections that nobody used for longer than the interval are closed.
    TFixedConnectionPool(int poolSize, std::chrono::milliseconds timeOut, std::chrono::minutes interval);
    // Connections still in use stay open until they are given back.
    ~TFixedConnectionPool();

    // A connection for the calling thread, which also gives it back. Without a name: the current database.
    // Raises EConnPoolException when none gets free in time, EViewerDB when the database can't be opened.
    IConnection GetConnection(const QString& databaseName = {});

    // Closes what isn't in use, of one database or of all; before its file is replaced or moved.
    void DropIdleConnections(const QString& databaseName = {});

    // Closes what was idle for too long at that time. The pool does it by itself.
    void CleanUp(Clock::time_point now);

private:
    struct State;
    std::shared_ptr<State> m_state; // also held by the connections in use
    std::jthread m_cleaner;
};

// The pool of the program. It is made at the first call and ends with the application.
TFixedConnectionPool& GetConnectionPool();

// Short for the usual case.
inline IConnection GetConnection(const QString& databaseName = {})
{
    return GetConnectionPool().GetConnection(databaseName);
}

// The account for database servers, told by start-up.
void SetDatabaseAccount(const DatabaseAccount& account);
