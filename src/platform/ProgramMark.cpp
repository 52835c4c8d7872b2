#include "platform/ProgramMark.h"

#include <QUuid>

#include <cstddef>
#include <cstring>

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

// A program that runs holds a socket of this name. It begins with a zero: so it is no file, all users see it,
// and the system removes it when its program ends in whatever way.
bool UseName(int (*use)(int, const sockaddr*, socklen_t), int socket, const QString& mark)
{
    const QByteArray name = '\0' + QByteArrayLiteral("korvu-") + mark.left(kProgramMarkSize).toLatin1();
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    std::memcpy(address.sun_path, name.constData(), name.size());
    const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size());
    return use(socket, reinterpret_cast<const sockaddr*>(&address), size) == 0;
}

int MakeSocket()
{
    return ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
}

}

QString GetProgramMark()
{
    static const QString mark = [] {
        const QString text = QUuid::createUuid().toString(QUuid::Id128).left(kProgramMarkSize);
        UseName(::bind, MakeSocket(), text); // the socket stays open until the program ends
        return text;
    }();
    return mark;
}

bool IsProgramRunning(const QString& mark)
{
    const int socket = MakeSocket();
    const bool isRunning = UseName(::connect, socket, mark);
    ::close(socket);
    return isRunning;
}
