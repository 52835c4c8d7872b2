// The client end of a message pipe to another program of the same user.
#pragma once

#include <QObject>
#include <QSocketNotifier>

#include <deque>
#include <memory>
#include <mutex>

class QIODevice;
class QTemporaryFile;

// A pipe message holds one payload of up to 65,534 bytes. A longer one travels as a start packet, chunks of
// 65,534 bytes and an end packet, and is put together again on receipt. Both ends rely on this.
//
// Lives in one thread, whose event loop does all the work; only Write may be called from others.
class TPipeClient : public QObject
{
    Q_OBJECT
public:
    explicit TPipeClient(QObject* parent = nullptr);
    ~TPipeClient() override;

    // Raises EPipeException for a name that can't be one, and while connected.
    void SetPipeName(const QString& name);

    bool Connect(); // at once: true when the other program serves the pipe
    bool Connected() const;
    void Disconnect();

    // Queues a copy. False, and nothing is queued, without a connection or while the peer leaves too much
    // unread.
    bool Write(const QByteArray& message);

Q_SIGNALS:
    void Received(QIODevice& message); // at its start; valid during the call
    void Failed(int error);            // the system's error number; the connection ends
    void Disconnected();               // what was not written yet is dropped

private:
    void ReadMessages();
    void WriteMessages();
    void Process(const QByteArray& message);
    void End(int error);

    QString m_name;
    int m_socket = -1;
    std::unique_ptr<QSocketNotifier> m_readable;
    std::unique_ptr<QSocketNotifier> m_writable;
    std::unique_ptr<QTemporaryFile> m_collected; // parts of a long message so far

    mutable std::mutex m_mutex; // guards what follows
    bool m_connected = false;
    std::deque<QByteArray> m_queue;
    qint64 m_queuedBytes = 0;
};
