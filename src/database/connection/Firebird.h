// What the program asks of Firebird directly, because Qt's driver has no way to it.
#pragma once

#include <QSqlDatabase>
#include <QString>

#include <chrono>
#include <cstdint>

// Points the engine inside the program at its settings and at a lock folder in the data folder. Its usual
// lock folder belongs to the database server's account when that is installed, and no one else could open a
// database. Must come before the first connection; every function here sees to it.
void PrepareFirebird();

// The engine needs room for the memory that its programs share, and even a deletion adds rows. Some is set
// aside in the folder of the workstation's own database, and given up when the disk is full. To be called
// before either.
void BalanceReserve();

// An empty database with the program's page size and character set. Raises EDataBaseError, also when the file
// is there.
// It is filled fast, without waiting for the disk, until FinishDatabaseFile makes it safe.
void CreateDatabaseFile(const QString& path);
void FinishDatabaseFile(const QString& path);

// A database on a disc can't be opened unless it was made read-only before. No connection may be open.
void SetDatabaseReadOnly(const QString& path, bool readOnly = true);

// Two programs may share a database file only when they also share the engine's lock folder; else they
// destroy it without noticing. Held with every connection to a file; the constructor raises EDataBaseError
// when the file is open in a program with another lock folder.
class DatabaseFileGuard
{
public:
    explicit DatabaseFileGuard(const QString& path);
    ~DatabaseFileGuard();
    DatabaseFileGuard(const DatabaseFileGuard&) = delete;
    DatabaseFileGuard& operator=(const DatabaseFileGuard&) = delete;

    // One holder at a time among all connections to the file. Waits, and raises EStoreBusy in the end. The
    // lock of a killed program ends with it.
    void LockStore(std::chrono::steady_clock::time_point until);
    void UnlockStore();

private:
    int m_file = -1;
};

// The same for a database on a server: a transaction beside the connection's own, which must begin later and
// end earlier.
class ServerStoreLock
{
public:
    ServerStoreLock(const QSqlDatabase& connection, std::chrono::steady_clock::time_point until);
    ~ServerStoreLock();
    ServerStoreLock(const ServerStoreLock&) = delete;
    ServerStoreLock& operator=(const ServerStoreLock&) = delete;

private:
    std::uint32_t m_transaction = 0;
};
