/*
 * A listening thread takes in sockets and gives each one a thread of its own, in which a
 * TStorageSession serves the sender to the end. The list of connections has no lock: the listening
 * thread alone changes it while it runs, and Stop joins that thread before it touches the list. A
 * connection reports back through two atomics, one for the start of its pause and one for its end.
 * When the places are taken, the longest pause is ended in favour of the new caller.
 */
#include "network/services/StorageReceiver.h"

#include "network/services/Arrivals.h"
#include "network/services/StorageSession.h"
#include "platform/Exception.h"
#include "platform/Worker.h"

#include <QTcpServer>

namespace {

constexpr int kSlice = 100; // ms between two looks at the stop
constexpr int kDefaultConnections = 20;
// So many callers are told at the same time that the receiver is busy. Further ones are hung up on.
constexpr int kMostRefusals = 10;

// Hands out connections as they come, so that their threads can make their own sockets.
class TServer : public QTcpServer
{
public:
    explicit TServer(std::function<void(qintptr)> take)
        : m_take(std::move(take))
    {
    }

protected:
    void incomingConnection(qintptr socket) override { m_take(socket); }

private:
    std::function<void(qintptr)> m_take;
};

}

TStorageReceiver::TStorageReceiver(StoreImage store)
    : m_store(std::move(store))
{
}

TStorageReceiver::~TStorageReceiver()
{
    Stop();
}

void TStorageReceiver::Start(const ReceiverSettings& settings)
{
    // Joins the old listening thread but leaves the connections alone, so the next one takes over
    // the list with them.
    StopListening();
    if (settings.port == 0)
        return;
    std::promise<int> port;
    std::future<int> opened = port.get_future();
    m_listener = std::jthread([this, settings, port = std::move(port)](std::stop_token stop) mutable {
        PrepareWorkerThread(QStringLiteral("Receiver"), WorkerPriority::Normal);
        Listen(settings, port, stop);
    });
    // Waits until Listen has opened the port or failed. A failure is rethrown here, and m_port is
    // still 0 then.
    m_port = opened.get();
}

void TStorageReceiver::StopListening()
{
    // Assigning an empty thread asks the old one to stop and joins it, which can take one slice of
    // waiting.
    m_listener = {};
    m_port = 0;
}

void TStorageReceiver::Stop()
{
    StopListening();
    for (const auto& connection : m_connections)
        connection->thread.request_stop();
    // A connection that stores an image may wait for the main thread.
    const auto isDone = [](const auto& connection) { return connection->isDone.load(); };
    // Joining at once would block forever if a connection waits for a call that only this thread
    // can serve.
    while (IsMainThread() && !std::ranges::all_of(m_connections, isDone)) {
        ServeSynchronizedCalls();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Destroying the connections joins their threads.
    m_connections.clear();
}

void TStorageReceiver::Listen(const ReceiverSettings& settings, std::promise<int>& port, std::stop_token stop)
{
    // The server lives in this thread, so Serve runs here too, from within waitForNewConnection.
    TServer server([&](qintptr socket) { Serve(settings, socket); });
    const int wanted = settings.port == ReceiverSettings::kAnyFreePort ? 0 : settings.port;
    if (!server.listen(QHostAddress::Any, std::uint16_t(wanted))) {
        port.set_exception(
            std::make_exception_ptr(Exception(QStringLiteral("No images can be received at port %1: %2")
                                                  .arg(wanted)
                                                  .arg(server.errorString()))));
        return;
    }
    TArrivals::TellPort(server.serverPort());
    port.set_value(server.serverPort());
    while (!stop.stop_requested())
        server.waitForNewConnection(kSlice);
    TArrivals::TellPort(0);
}

void TStorageReceiver::Serve(const ReceiverSettings& settings, qintptr socket)
{
    // Threads that are done have nothing left to do, so joining them here doesn't hold up the
    // listening.
    std::erase_if(m_connections, [](const auto& connection) { return connection->isDone.load(); });
    const int limit = settings.maxConnections > 0 ? settings.maxConnections : kDefaultConnections;
    const int count = int(m_connections.size());
    // With a limit of 20, callers that find 20 to 29 connections are told that the receiver is
    // busy, unless a pause could be ended; from 30 on they are hung up on. Connections that only
    // tell this count as well.
    const bool isBusy = count >= limit && !EndLongestPause(settings.patience);
    if (isBusy && count >= limit + kMostRefusals) {
        // The temporary socket takes over the descriptor and closes it when it is destroyed.
        QTcpSocket().setSocketDescriptor(socket);
        return;
    }
    Connection& connection = *m_connections.emplace_back(std::make_unique<Connection>());
    // The settings are copied, as the session keeps a reference to them and a later Start may
    // bring others. The reference to the connection stays valid when the list grows, because the
    // list holds pointers.
    connection.thread = std::jthread([this, &connection, settings, socket, isBusy](std::stop_token stop) {
        PrepareWorkerThread(QStringLiteral("Sender"), WorkerPriority::Normal);
        try {
            TStorageSession(settings, m_store, connection.pauseStart, stop).Run(socket, isBusy);
        } catch (...) {
            ReportWorkerError(QStringLiteral("Receiver"));
        }
        connection.isDone = true;
    });
}

// False when nobody has paused for so long.
bool TStorageReceiver::EndLongestPause(std::chrono::seconds patience)
{
    const auto pauseStart = [](const auto& connection) {
        // A connection that was asked to stop already can't make room a second time.
        const bool isEnding = connection->thread.get_stop_token().stop_requested();
        return isEnding ? kNoPause : connection->pauseStart.load();
    };
    const auto longest = std::ranges::min_element(m_connections, {}, pauseStart);
    return longest != m_connections.end()
        && std::chrono::steady_clock::now() - pauseStart(*longest) > patience
        && (*longest)->thread.request_stop();
}
