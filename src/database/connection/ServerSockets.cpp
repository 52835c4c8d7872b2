/*
 * Puts time limits on connections that are already open, by going through the process's own
 * descriptors. PeerPort tells which of them lead to the server's port, and only those get new
 * options. A socket opened later isn't reached, so the call belongs after connecting.
 */
#include "database/connection/ServerSockets.h"

#include "frame/config/folders/DatabaseName.h"

#include <QDir>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace {

constexpr int kUsualPort = 3050;

int PortOf(const DatabaseName& server)
{
    bool isNumber = false;
    // "server/3051" gives 3051; without a slash the section is empty, toInt fails and the usual
    // port is taken.
    const int port = server.host.section(u'/', 1).toInt(&isNumber);
    return isNumber ? port : kUsualPort;
}

// Of the other end; 0 when it is no connection over TCP.
int PeerPort(int socket)
{
    sockaddr_storage address = {};
    socklen_t size = sizeof address;
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        return 0;
    if (address.ss_family == AF_INET)
        return ntohs(reinterpret_cast<const sockaddr_in&>(address).sin_port);
    return address.ss_family == AF_INET6 ? ntohs(reinterpret_cast<const sockaddr_in6&>(address).sin6_port)
                                         : 0;
}

void Set(int socket, int level, int option, int value)
{
    setsockopt(socket, level, option, &value, sizeof value);
}

}

void LimitSilence(const DatabaseName& server)
{
    const int port = PortOf(server);
    for (const QString& name : QDir(QStringLiteral("/proc/self/fd")).entryList(QDir::System | QDir::Files)) {
        const int socket = name.toInt();
        if (PeerPort(socket) != port)
            continue;
        Set(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, 20'000); // milliseconds without an acknowledgement
        // Who only waits for an answer has nothing unacknowledged, so probes must ask: after 10
        // silent seconds, then every 5.
        Set(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
        Set(socket, IPPROTO_TCP, TCP_KEEPIDLE, 10);
        Set(socket, IPPROTO_TCP, TCP_KEEPINTVL, 5);
    }
}
