#pragma once

#include <QByteArray>
#include <QTimer>

#include <atomic>
#include <chrono>
#include <thread>

// Qt asks the print server in the main thread, and waits as long as that hangs. When the main thread has
// given no sign of life for a while, this cuts its connections to the server: it goes on without the answer.
class TPrintServerWatch
{
public:
    explicit TPrintServerWatch(std::chrono::milliseconds limit = std::chrono::seconds(5)); // main thread

private:
    using Clock = std::chrono::steady_clock;

    void CutConnections() const;

    const QByteArray m_server; // path of its socket, or the host
    const int m_port;
    QTimer m_pulse;
    std::atomic<Clock::time_point> m_lastPulse = Clock::now();
    std::jthread m_thread;
};
