#include "frame/startup/InstanceChannel.h"

#include "frame/startup/Edition.h"
#include "platform/Exception.h"
#include "platform/LocalSockets.h"

#include <QDataStream>
#include <QDir>
#include <QLocalSocket>
#include <QLockFile>
#include <QMessageBox>
#include <QPointer>

#include <sys/stat.h>

namespace {

constexpr int kWaitMilliseconds = 3000;
constexpr int kMostAttempts = 4;
// The answers to a request.
constexpr char kTaken = 1;
constexpr char kRefused = 0;

// Where former versions listen, whatever their data folder. The sockets of this one begin with it.
QString FormerPath()
{
    return SocketFolder() + QStringLiteral("/QZV");
}

// The sockets of all instances that may be meant, the likeliest first. Who names no data folder, as the
// desktop that opens a file, means whichever runs: of several the one that was there first.
QStringList FindPaths()
{
    QStringList paths{TInstanceChannel::GetPath(), FormerPath()};
    if (!IsDataFolderNamed())
        for (const QFileInfo& socket :
            QDir(SocketFolder())
                .entryInfoList({QStringLiteral("QZV-*")}, QDir::System, QDir::Time | QDir::Reversed))
            paths << socket.filePath();
    return paths;
}

bool ConnectTo(QLocalSocket& socket)
{
    return std::ranges::any_of(FindPaths(), [&socket](const QString& path) {
        socket.abort();
        socket.connectToServer(path);
        return socket.waitForConnected(kWaitMilliseconds)
            && PeerIsSameUser(static_cast<int>(socket.socketDescriptor()));
    });
}

bool Ask(QLocalSocket& socket, InstanceRequest request, const QStringList& values)
{
    if (!ConnectTo(socket))
        return false;
    QDataStream stream(&socket);
    stream << request << values;
    return true;
}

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
    QDir().mkpath(GetExeDir()); // GetPath knows only a folder that is there
    // The lock lets only one of two programs that start at once become the first.
    QLockFile lock(FormerPath() + QStringLiteral(".lock"));
    lock.setStaleLockTime(2000); // a program killed right here holds nobody up for long
    lock.lock();
    QLocalSocket running;
    if (ConnectTo(running))
        return false;
    QLocalServer::removeServer(GetPath()); // left behind by a crash
    return m_server.listen(GetPath());
}

bool TInstanceChannel::ListenOrSend(InstanceRequest request, const QStringList& values)
{
    return ListenOrSend(request, values, WaitWithUser);
}

bool TInstanceChannel::ListenOrSend(InstanceRequest request, const QStringList& values, const Wait& wait)
{
    for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
        if (Listen())
            return true;
        QLocalSocket socket;
        if (!Ask(socket, request, values))
            continue;
        wait(socket);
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

QString TInstanceChannel::GetPath(const QString& dataFolder)
{
    struct stat folder = {};
    ::stat(QFile::encodeName(dataFolder).constData(), &folder);
    return FormerPath() + QStringLiteral("-%1-%2").arg(folder.st_dev, 0, 16).arg(folder.st_ino, 0, 16);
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
            const auto answer = [sender = QPointer(socket)](char taken = kTaken) {
                if (!sender)
                    return false;
                sender->putChar(taken);
                sender->flush();
                return sender && sender->state() == QLocalSocket::ConnectedState;
            };
            if (request == InstanceRequest::Import || request == InstanceRequest::Received) {
                char taken = kRefused;
                const auto afterwards = qScopeGuard([&] { answer(taken); });
                if (m_receiver(request, values))
                    taken = kTaken;
            } else if (answer() || request != InstanceRequest::Open) { // an Open without a sender was revoked
                m_receiver(request, values);
            }
        });
    }
}
