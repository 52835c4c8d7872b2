// The TCP connection under an association.
#pragma once

#include "network/upperlayer/Condition.h"

#include <QDeadlineTimer>
#include <QTcpSocket>

#include <chrono>
#include <stop_token>

// Belongs to one thread, which waits in its calls. Every wait ends with ConnectionClosed soon after a stop,
// and when nothing has moved for the time of silence.
class TTransport
{
public:
    TTransport(std::chrono::milliseconds silence, std::stop_token stop);

    // Answers Normal, UnknownHost or InitializationError.
    Condition Connect(const QString& host, std::uint16_t port);
    // Takes over a connection that a server has accepted.
    bool Attach(qintptr descriptor);
    bool IsOpen() const { return m_socket.state() == QAbstractSocket::ConnectedState; }
    bool IsStopped() const { return m_stop.stop_requested(); }
    QString GetError() const { return m_socket.errorString(); }
    QString GetPeerAddress() const;

    // Reads all bytes. ReadTimeout when the first one doesn't come within the limit.
    Condition Read(char* target, qint64 size, const QDeadlineTimer& limit);
    // Head and bytes are sent in one go. After a stop the peer still gets them if it takes them at once.
    Condition Write(const QByteArray& head, QByteArrayView bytes = {});

    // No wait for data lasts longer than this, until it is set again.
    void SetTimer(const QDeadlineTimer& timer) { m_timer = timer; }

    // Reads what still comes until the peer has closed, so that it gets our last words.
    void WaitForClose(const QDeadlineTimer& limit);
    void Close() { m_socket.abort(); }

private:
    void SetOptions();
    void AcknowledgeAtOnce();
    // False when there is nothing to wait for: after a stop or the limit, or when the connection is closed.
    bool WaitForData(const QDeadlineTimer& limit);

    const std::chrono::milliseconds m_silence;
    const std::stop_token m_stop;
    QDeadlineTimer m_timer = QDeadlineTimer::Forever;
    QTcpSocket m_socket;
};
