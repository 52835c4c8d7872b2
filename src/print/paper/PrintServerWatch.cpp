/*
 * Notices a main thread that hangs and shuts its sockets to the print server from a second thread.
 * A timer in the main thread's event loop renews m_lastPulse; the other thread compares that time
 * with the limit and calls CutConnections.
 */
#include "print/paper/PrintServerWatch.h"

#include "platform/Worker.h"

#include <QDir>

#include <cups/cups.h>

#include <sys/socket.h>

using namespace std::chrono_literals;

TPrintServerWatch::TPrintServerWatch(std::chrono::milliseconds limit)
    : m_server(cupsServer())
    , m_port(ippPort())
{
    // The timer fires only while the event loop runs, so a blocked main thread stops the pulse.
    m_pulse.callOnTimeout([this] { m_lastPulse = Clock::now(); });
    m_pulse.start(100ms);
    m_thread = std::jthread([this, limit](const std::stop_token& stop) {
        PrepareWorkerThread(QStringLiteral("PrintServer"), WorkerPriority::Normal);
        // As long as the pulse stays away, each round cuts again, which also catches connections
        // opened since.
        for (; !stop.stop_requested(); std::this_thread::sleep_for(50ms))
            if (Clock::now() - m_lastPulse.load() > limit)
                CutConnections();
    });
}

// The library doesn't tell which ones are its own.
void TPrintServerWatch::CutConnections() const
{
    for (const QString& name : QDir(QStringLiteral("/proc/self/fd")).entryList(QDir::NoFilter)) {
        http_addr_t peer{};
        socklen_t size = sizeof peer;
        bool isNumber = false;
        const int socket = name.toInt(&isNumber);
        if (!isNumber || getpeername(socket, &peer.addr, &size) != 0)
            continue;
        // A local socket is known by its path, a network connection by the port at the other end.
        const bool isServer =
            peer.addr.sa_family == AF_LOCAL ? m_server == peer.un.sun_path : httpAddrPort(&peer) == m_port;
        // Shutting down wakes a blocked read but leaves the descriptor open, so its owner can
        // still close it.
        if (isServer)
            shutdown(socket, SHUT_RDWR);
    }
}
