#pragma once

#include <QSqlDatabase>

#include <chrono>

// A server keeps the lock of a workstation that has lost its network or its power, by default for two hours.
// Who waits for the lock calls this now and then. It ends the holder's connection when that has asked the
// server for nothing during five minutes, and answers whether it did. What the holder had begun is undone,
// as when the server itself finds out. Raises nothing.
bool EndSilentHolder(const QSqlDatabase& connection,
    std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());
