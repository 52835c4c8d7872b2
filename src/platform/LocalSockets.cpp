/*
 * Limits local connections to one user from two sides: the folder that holds the sockets, and the
 * process at the other end of a connection.
 */
#include "platform/LocalSockets.h"

#include "platform/Exception.h"

#include <QFile>
#include <QStandardPaths>

#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

QString SocketFolder()
{
    const QString folder =
        QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation) + QStringLiteral("/korvu");
    const QByteArray path = QFile::encodeName(folder);
    ::mkdir(path.constData(), 0700);

    // This check decides, not the result of mkdir, which also fails when the folder exists. lstat
    // doesn't follow a symbolic link, so a link is refused.
    struct stat info = {};
    const bool own = ::lstat(path.constData(), &info) == 0 && S_ISDIR(info.st_mode)
        && info.st_uid == ::geteuid() && (info.st_mode & 0077) == 0;
    if (!own)
        throw EInOutError(QStringLiteral("The folder for local connections is not safe: ") + folder);
    return folder;
}

bool PeerIsSameUser(int socket)
{
    ucred peer = {};
    socklen_t size = sizeof peer;
    // A failed query counts as another user.
    return ::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == ::geteuid();
}
