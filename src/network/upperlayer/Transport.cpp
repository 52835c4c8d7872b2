#include "network/upperlayer/Transport.h"

#include "foundation/services/Log.h"

#include <QEventLoop>
#include <QHostAddress>
#include <QTimer>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

constexpr int kSlice = 50; // ms between two looks at the stop
constexpr qint64 kReadBuffer = 1024 * 1024;
constexpr std::chrono::milliseconds kConnectLimit = 10s;

// A peer without power is noticed after two minutes, however long it may take for an answer.
constexpr int kIdleSeconds = 60;
constexpr int kProbeSeconds = 15;
constexpr int kProbes = 4;

// Whoever knows his network better than the system does names the size of the buffers.
void SetBufferSize(QAbstractSocket& socket)
{
    const QByteArray text = qgetenv("TCP_BUFFER_LENGTH");
    if (text.isEmpty())
        return;
    bool isNumber = false;
    const int size = text.toInt(&isNumber);
    if (!isNumber || size <= 0)
        return LogWarning(QStringLiteral("DICOM network"),
            QStringLiteral("Environment Variable TCP_BUFFER_LENGTH is invalid!"));
    socket.setSocketOption(QAbstractSocket::SendBufferSizeSocketOption, size);
    socket.setSocketOption(QAbstractSocket::ReceiveBufferSizeSocketOption, size);
}

}

TTransport::TTransport(std::chrono::milliseconds silence, std::stop_token stop)
    : m_silence(silence)
    , m_stop(std::move(stop))
{
    m_socket.setReadBufferSize(kReadBuffer);
}

// Only this wait has an event loop, by which a stop ends the search for the host, too.
Condition TTransport::Connect(const QString& host, std::uint16_t port)
{
    const QDeadlineTimer deadline(kConnectLimit);
    QEventLoop loop;
    QTimer slice;
    QObject::connect(&m_socket, &QTcpSocket::connected, &loop, &QEventLoop::quit);
    QObject::connect(&m_socket, &QTcpSocket::errorOccurred, &loop, &QEventLoop::quit);
    QObject::connect(&slice, &QTimer::timeout, &loop, [&] {
        if (m_stop.stop_requested() || deadline.hasExpired())
            loop.quit();
    });
    slice.start(kSlice);
    m_socket.connectToHost(host, port);
    if (m_socket.state() != QAbstractSocket::UnconnectedState && !IsOpen())
        loop.exec();

    if (IsOpen()) {
        SetOptions();
        return Condition::Normal;
    }
    const bool isUnknown = m_socket.error() == QAbstractSocket::HostNotFoundError;
    m_socket.abort();
    return isUnknown ? Condition::UnknownHost : Condition::InitializationError;
}

bool TTransport::Attach(qintptr descriptor)
{
    if (!m_socket.setSocketDescriptor(descriptor))
        return false;
    SetOptions();
    return true;
}

// An IPv4 address comes as one of IPv6 with a prefix.
QString TTransport::GetPeerAddress() const
{
    bool isOldForm = false;
    const quint32 address = m_socket.peerAddress().toIPv4Address(&isOldForm);
    return isOldForm ? QHostAddress(address).toString() : m_socket.peerAddress().toString();
}

void TTransport::SetOptions()
{
    m_socket.setSocketOption(QAbstractSocket::LowDelayOption, 1);
    m_socket.setSocketOption(QAbstractSocket::KeepAliveOption, 1);
    SetBufferSize(m_socket);
    const int descriptor = int(m_socket.socketDescriptor());
    ::setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, &kIdleSeconds, sizeof kIdleSeconds);
    ::setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPINTVL, &kProbeSeconds, sizeof kProbeSeconds);
    ::setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPCNT, &kProbes, sizeof kProbes);
}

// Many nodes write a message in two pieces and hold the second back until the first is acknowledged. The
// system would take 40 ms for that, and forgets the wish soon.
void TTransport::AcknowledgeAtOnce()
{
    constexpr int kOn = 1;
    ::setsockopt(int(m_socket.socketDescriptor()), IPPROTO_TCP, TCP_QUICKACK, &kOn, sizeof kOn);
}

bool TTransport::WaitForData(const QDeadlineTimer& limit)
{
    while (m_socket.bytesAvailable() == 0) {
        if (m_stop.stop_requested() || !IsOpen() || limit.hasExpired() || m_timer.hasExpired())
            return false;
        AcknowledgeAtOnce();
        m_socket.waitForReadyRead(kSlice);
    }
    return true;
}

Condition TTransport::Read(char* target, qint64 size, const QDeadlineTimer& limit)
{
    if (size > 0 && !WaitForData(limit))
        return IsOpen() && !m_stop.stop_requested() ? Condition::ReadTimeout : Condition::ConnectionClosed;
    for (qint64 count = 0; count < size;) {
        if (!WaitForData(m_silence))
            return Condition::ConnectionClosed;
        count += std::max<qint64>(m_socket.read(target + count, size - count), 0);
    }
    return Condition::Normal;
}

Condition TTransport::Write(const QByteArray& head, QByteArrayView bytes)
{
    m_socket.write(QByteArray(head).append(bytes));
    QDeadlineTimer deadline(m_silence);
    qint64 left = m_socket.bytesToWrite();
    while (left > 0) {
        m_socket.waitForBytesWritten(kSlice);
        if (m_socket.bytesToWrite() < left)
            deadline.setRemainingTime(m_silence);
        left = m_socket.bytesToWrite();
        if (left > 0 && (m_stop.stop_requested() || !IsOpen() || deadline.hasExpired()))
            return Condition::TransportError;
    }
    return IsOpen() ? Condition::Normal : Condition::TransportError;
}

void TTransport::WaitForClose(const QDeadlineTimer& limit)
{
    while (WaitForData(limit))
        m_socket.skip(kReadBuffer);
}
