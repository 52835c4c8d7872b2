/*
 * Carries messages over a Unix sequenced-packet socket, driven by two notifiers in the object's
 * own thread. Write cuts a message into packets and queues them under the mutex; WriteMessages
 * sends them until the socket is full and goes on when there is room again. ReadMessages takes one
 * packet at a time and hands it to Process, which puts long messages together and emits Received.
 * Whatever ends the connection passes through End, which resets the state before it emits a
 * signal.
 */
#include "frame/link/PipeClient.h"

#include "frame/link/PipeException.h"
#include "frame/link/PipeFraming.h"
#include "platform/LocalSockets.h"

#include <QBuffer>
#include <QFile>
#include <QPointer>
#include <QTemporaryFile>

#include <cerrno>
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

constexpr qint64 kMemoryThrottle = 10'240'000; // unread bytes above which Write refuses
constexpr int kMessagesAtOnce = 64;            // then the event loop gets its turn

// A sequenced-packet socket keeps one write one message, as the framing needs it.
int OpenSocket(const QString& name)
{
    const QByteArray path = QFile::encodeName(SocketFolder() + '/' + name);
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    // A path of just that size is too long as well, since a zero byte must follow it: of the 108
    // bytes on Linux, 107 can be used.
    if (path.size() >= static_cast<qsizetype>(sizeof address.sun_path))
        return -1;
    std::memcpy(address.sun_path, path.constData(), path.size());

    const int handle = ::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (handle < 0)
        return -1;
    const int on = 1;
    // Only with SO_PASSCRED does a message bring its sender's credentials, which NextMessageSize
    // needs to tell an empty message from the end.
    if (::connect(handle, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0
        && PeerIsSameUser(handle) && ::setsockopt(handle, SOL_SOCKET, SO_PASSCRED, &on, sizeof on) == 0)
        return handle;
    ::close(handle);
    return -1;
}

// Stands for the end of the connection. It reads as 0 bytes, as an empty message does, but only a message
// carries its sender's credentials.
constexpr qint64 kPeerClosed = -1;

// Nothing when there is no message yet.
std::optional<qint64> NextMessageSize(int socket)
{
    char byte = 0;
    iovec target = {&byte, 1};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred))];
    msghdr header = {};
    header.msg_iov = &target;
    header.msg_iovlen = 1;
    header.msg_control = control;
    header.msg_controllen = sizeof control;
    // MSG_PEEK leaves the message in the socket for the recv that follows, and MSG_TRUNC gives its
    // full length though the buffer holds one byte: 300 for a message of 300 bytes.
    const ssize_t size = ::recvmsg(socket, &header, MSG_PEEK | MSG_TRUNC);
    if (size < 0)
        return {};
    return size == 0 && header.msg_controllen == 0 ? kPeerClosed : size;
}

}

TPipeClient::TPipeClient(QObject* parent)
    : QObject(parent)
    , m_name(QStringLiteral("PipeServer"))
{
}

TPipeClient::~TPipeClient()
{
    blockSignals(true);
    Disconnect();
}

void TPipeClient::SetPipeName(const QString& name)
{
    if (Connected())
        throw EPipeException(QStringLiteral("Cannot change property when client is connected!"));
    if (name.isEmpty() || name.size() > 256 || name.contains('\\') || name.contains('/'))
        throw EPipeException(QStringLiteral("Invalid pipe name specified!"));
    m_name = name;
}

bool TPipeClient::Connect()
{
    if (Connected())
        return true;
    m_socket = OpenSocket(m_name);
    if (m_socket < 0)
        return false;

    m_readable = std::make_unique<QSocketNotifier>(m_socket, QSocketNotifier::Read);
    m_writable = std::make_unique<QSocketNotifier>(m_socket, QSocketNotifier::Write);
    // A socket with room is writable all the time, so this notifier is on only while packets wait
    // for room.
    m_writable->setEnabled(false);
    connect(m_readable.get(), &QSocketNotifier::activated, this, &TPipeClient::ReadMessages);
    connect(m_writable.get(), &QSocketNotifier::activated, this, &TPipeClient::WriteMessages);
    const std::lock_guard lock(m_mutex);
    m_connected = true;
    return true;
}

bool TPipeClient::Connected() const
{
    const std::lock_guard lock(m_mutex);
    return m_connected;
}

void TPipeClient::Disconnect()
{
    if (Connected())
        End(0);
}

bool TPipeClient::Write(const QByteArray& message)
{
    {
        const std::lock_guard lock(m_mutex);
        // The limit is checked before the message is added: at exactly 10,240,000 queued bytes
        // another one is still taken, whatever its size.
        if (!m_connected || m_queuedBytes > kMemoryThrottle)
            return false;
        // All parts go in under one lock, so that messages from other threads can't come between
        // them.
        for (const QByteArray& packet : CutForPipe(message))
            m_queue.push_back(packet);
        m_queuedBytes += message.size();
    }
    // Runs at once in the object's own thread, but is queued for it when called from another. So
    // true means queued, not sent.
    QMetaObject::invokeMethod(this, &TPipeClient::WriteMessages, Qt::AutoConnection);
    return true;
}

void TPipeClient::ReadMessages()
{
    const QPointer<TPipeClient> self(this);
    // A receiver may disconnect or delete the client during Process, hence both checks on each
    // turn. Messages left over after 64 make the notifier fire again.
    for (int count = 0; count < kMessagesAtOnce && self && m_socket >= 0; ++count) {
        const std::optional<qint64> size = NextMessageSize(m_socket);
        if (!size && (errno == EAGAIN || errno == EINTR))
            return;
        if (!size)
            return End(errno);
        if (*size == kPeerClosed)
            return End(0);

        QByteArray message(*size, Qt::Uninitialized);
        if (::recv(m_socket, message.data(), message.size(), 0) != *size)
            return End(errno);
        Process(message);
    }
}

void TPipeClient::WriteMessages()
{
    while (m_socket >= 0) {
        QByteArray packet;
        {
            const std::lock_guard lock(m_mutex);
            if (m_queue.empty())
                break;
            // A copy is sent without the lock, so that writers needn't wait. The packet stays at
            // the front until it is sent, and a full socket loses nothing.
            packet = m_queue.front();
        }
        if (::send(m_socket, packet.constData(), packet.size(), MSG_NOSIGNAL) < 0) {
            if (errno == EINTR)
                continue;
            if (errno == EAGAIN || errno == ENOBUFS)
                return m_writable->setEnabled(true);
            return End(errno == EPIPE ? 0 : errno);
        }
        const std::lock_guard lock(m_mutex);
        m_queue.pop_front();
        // Write counted the payload alone, so start and end packets take nothing off: 100,000
        // bytes are counted down in chunks of 65,534 and 34,466.
        m_queuedBytes -= PipePacketKind(packet) == PipePacket::Data ? packet.size() : 0;
    }
    if (m_writable)
        m_writable->setEnabled(false);
}

void TPipeClient::Process(const QByteArray& message)
{
    switch (PipePacketKind(message)) {
    case PipePacket::Data:
        if (m_collected) {
            m_collected->write(message);
        } else {
            QBuffer buffer;
            buffer.setData(message);
            buffer.open(QIODevice::ReadOnly);
            Q_EMIT Received(buffer);
        }
        return;
    case PipePacket::Start:
        m_collected = std::make_unique<QTemporaryFile>();
        if (!m_collected->open())
            End(EIO);
        return;
    case PipePacket::End:
        // Moved out first, so that a receiver which disconnects doesn't delete the file it is
        // reading. An end without a start finds nothing and is ignored.
        if (const auto whole = std::move(m_collected)) {
            whole->seek(0);
            Q_EMIT Received(*whole);
        }
        return;
    case PipePacket::Other:
        m_collected.reset();
        return;
    }
}

void TPipeClient::End(int error)
{
    // This function may have been called by one of the notifiers, so they are deleted later.
    for (auto* notifier : {&m_readable, &m_writable})
        if (*notifier) {
            (*notifier)->setEnabled(false);
            notifier->release()->deleteLater();
        }
    ::close(std::exchange(m_socket, -1));
    m_collected.reset();
    {
        const std::lock_guard lock(m_mutex);
        m_connected = false;
        m_queue.clear();
        m_queuedBytes = 0;
    }
    // A receiver of Failed may delete the client, after which no member may be touched.
    const QPointer<TPipeClient> self(this);
    if (error)
        Q_EMIT Failed(error);
    if (self)
        Q_EMIT Disconnected();
}
