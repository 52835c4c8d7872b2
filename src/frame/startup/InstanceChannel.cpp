#include "frame/startup/InstanceChannel.h"

#include "platform/Exception.h"
#include "platform/LocalSockets.h"

#include <QDataStream>
#include <QLocalSocket>
#include <QLockFile>
#include <QPointer>

namespace {

constexpr int kWaitMilliseconds = 3000;
constexpr int kMostAttempts = 4;
constexpr char kTaken = 1; // the answer to a request

QString ChannelName()
{
    return SocketFolder() + QStringLiteral("/QZV");
}

bool ConnectTo(QLocalSocket& socket)
{
    socket.connectToServer(ChannelName());
    return socket.waitForConnected(kWaitMilliseconds)
        && PeerIsSameUser(static_cast<int>(socket.socketDescriptor()));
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
    // Of two programs that start at once, one becomes the first.
    QLockFile lock(ChannelName() + QStringLiteral(".lock"));
    lock.setStaleLockTime(2000); // a program killed right here holds nobody up for long
    lock.lock();
    QLocalSocket running;
    if (ConnectTo(running))
        return false;
    QLocalServer::removeServer(ChannelName()); // left behind by a crash
    return m_server.listen(ChannelName());
}

bool TInstanceChannel::ListenOrSend(InstanceRequest request, const QStringList& values)
{
    for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
        if (Listen())
            return true;
        if (Send(request, values))
            return false;
    }
    throw Exception(QStringLiteral("The workstation is running already, but it doesn't answer."));
}

bool TInstanceChannel::Send(InstanceRequest request, const QStringList& values)
{
    QLocalSocket socket;
    if (!ConnectTo(socket))
        return false;
    QDataStream stream(&socket);
    stream << request << values;
    char answer = 0;
    return socket.waitForReadyRead(kWaitMilliseconds) && socket.getChar(&answer) && answer == kTaken;
}

void TInstanceChannel::Accept()
{
    while (QLocalSocket* socket = m_server.nextPendingConnection()) {
        connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
        if (!PeerIsSameUser(static_cast<int>(socket->socketDescriptor()))) {
            socket->abort();
            continue;
        }
        connect(socket, &QLocalSocket::readyRead, this, [this, socket] {
            QDataStream stream(socket);
            InstanceRequest request{};
            QStringList values;
            stream.startTransaction();
            stream >> request >> values;
            if (!stream.commitTransaction())
                return; // the rest is still to come
            std::optional answer(qScopeGuard([sender = QPointer(socket)] {
                if (!sender)
                    return;
                sender->putChar(kTaken);
                sender->flush();
            }));
            if (request != InstanceRequest::Import)
                answer.reset(); // what follows may take longer than the sender waits
            Q_EMIT Requested(request, values);
        });
    }
}
