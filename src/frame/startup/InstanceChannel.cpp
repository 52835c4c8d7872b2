/*
 * Makes one workstation per user the listener on a local socket and lets later starts hand it
 * their requests. ListenOrSend first tries to become the listener; failing that, it writes the
 * request to the running instance and waits for a one-byte answer, beginning again when the
 * connection closes without one. In the listener, Accept gives each connection a reader that waits
 * for a whole request and passes it to the receiver. The receiver set at construction turns
 * requests down, so SetReceiver has to come before requests can be carried out.
 */
#include "frame/startup/InstanceChannel.h"

#include "frame/startup/Edition.h"
#include "platform/Exception.h"
#include "platform/LocalSockets.h"

#include <QDataStream>
#include <QLocalSocket>
#include <QLockFile>
#include <QMessageBox>
#include <QPointer>

namespace {

constexpr int kWaitMilliseconds = 3000;
constexpr int kMostAttempts = 4;
// The answers to a request.
constexpr char kTaken = 1;
constexpr char kRefused = 0;

QString ChannelName()
{
    return SocketFolder() + QStringLiteral("/QZV");
}

// A connection counts only when PeerIsSameUser agrees too; otherwise the result is the same as
// with no listener.
bool ConnectTo(QLocalSocket& socket)
{
    socket.connectToServer(ChannelName());
    return socket.waitForConnected(kWaitMilliseconds)
        && PeerIsSameUser(static_cast<int>(socket.socketDescriptor()));
}

// True means that the request is in the socket's buffer, not that it was read, so the caller has
// to wait on the socket afterwards.
bool Ask(QLocalSocket& socket, InstanceRequest request, const QStringList& values)
{
    if (!ConnectTo(socket))
        return false;
    QDataStream stream(&socket);
    stream << request << values;
    return true;
}

// Takes the byte out of the socket, so a second call finds nothing. False stands both for a
// refusal and for no answer yet.
bool HasAnswer(QLocalSocket& socket)
{
    char answer = 0;
    return socket.getChar(&answer) && answer == kTaken;
}

void WaitWithUser(QLocalSocket& socket)
{
    if (socket.waitForReadyRead(kWaitMilliseconds) || socket.state() != QLocalSocket::ConnectedState)
        return;
    QMessageBox box(QMessageBox::Information, Edition().applicationTitle,
        QStringLiteral("The workstation is running already, but it is busy.\n"
                       "It goes on with what you want as soon as it can."),
        QMessageBox::Cancel);
    QObject::connect(&socket, &QLocalSocket::readyRead, &box, &QDialog::accept);
    // An instance that closes ends the box as well, so that ListenOrSend can try to take its
    // place.
    QObject::connect(&socket, &QLocalSocket::disconnected, &box, &QDialog::accept);
    box.exec();
}

}

TInstanceChannel::TInstanceChannel(QObject* parent)
    : QObject(parent)
{
    m_server.setSocketOptions(QLocalServer::UserAccessOption);
    connect(&m_server, &QLocalServer::newConnection, this, &TInstanceChannel::Accept);
}

bool TInstanceChannel::Listen()
{
    // The lock lets only one of two programs that start at once become the first.
    QLockFile lock(ChannelName() + QStringLiteral(".lock"));
    lock.setStaleLockTime(2000); // a program killed right here holds nobody up for long
    lock.lock();
    QLocalSocket running;
    if (ConnectTo(running))
        return false;
    // Reached only when ConnectTo failed, and still under the lock. Removing the name earlier
    // would cut a living instance off from later starts.
    QLocalServer::removeServer(ChannelName()); // left behind by a crash
    return m_server.listen(ChannelName());
}

bool TInstanceChannel::ListenOrSend(InstanceRequest request, const QStringList& values)
{
    return ListenOrSend(request, values, WaitWithUser);
}

bool TInstanceChannel::ListenOrSend(InstanceRequest request, const QStringList& values, const Wait& wait)
{
    // The instance may close between the test in Listen and Ask. Ask then fails, and the next
    // round's Listen can succeed and make this program the first.
    for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
        if (Listen())
            return true;
        QLocalSocket socket;
        if (!Ask(socket, request, values))
            continue;
        wait(socket);
        // A connection that is still open ends the attempts too: the request was refused or the
        // user cancelled. Only one that closed without kTaken leads to another round.
        if (HasAnswer(socket) || socket.state() == QLocalSocket::ConnectedState)
            return false;
    }
    throw Exception(QStringLiteral("The workstation is running already, but it doesn't answer."));
}

bool TInstanceChannel::Send(InstanceRequest request, const QStringList& values)
{
    QLocalSocket socket;
    return Ask(socket, request, values) && socket.waitForReadyRead(kWaitMilliseconds) && HasAnswer(socket);
}

void TInstanceChannel::Accept()
{
    while (QLocalSocket* socket = m_server.nextPendingConnection()) {
        // Connected before the check below, so that a socket dropped by abort is deleted as well.
        connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
        if (!PeerIsSameUser(static_cast<int>(socket->socketDescriptor()))) {
            socket->abort();
            continue;
        }
        // Queued, as the socket still works when it tells: a sender that goes while the user is asked takes
        // it along.
        const auto take = [this, caller = QPointer(socket)] {
            QLocalSocket* const socket = caller;
            if (!socket)
                return;
            QDataStream stream(socket);
            InstanceRequest request{};
            QStringList values;
            // A request may arrive in pieces. An incomplete read is rolled back, and the next
            // readyRead reads it again from its first byte.
            stream.startTransaction();
            stream >> request >> values;
            if (!stream.commitTransaction())
                return; // the rest is still to come
            const auto answer = [sender = QPointer(socket)](char taken = kTaken) {
                if (!sender)
                    return false;
                sender->putChar(taken);
                sender->flush();
                return sender && sender->state() == QLocalSocket::ConnectedState;
            };
            if (request == InstanceRequest::Import || request == InstanceRequest::Received) {
                char taken = kRefused;
                // Answers on every way out. If the receiver throws, taken is still kRefused, and
                // the sender learns that.
                const auto afterwards = qScopeGuard([&] { answer(taken); });
                if (m_receiver(request, values))
                    taken = kTaken;
            } else if (answer() || request != InstanceRequest::Open) { // an Open without a sender was revoked
                // The condition has already sent the answer, before this possibly long call. A
                // ScannerMessage is carried out even when its sender has gone.
                m_receiver(request, values);
            }
        };
        connect(socket, &QLocalSocket::readyRead, this, take, Qt::QueuedConnection);
    }
}
