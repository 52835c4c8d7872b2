// One workstation a user: a second start hands its request to the first and ends. Other programs of the same
// user send requests the same way.
#pragma once

#include <QLocalServer>
#include <QStringList>

#include <functional>

class QLocalSocket;

// What another program asks for.
enum class InstanceRequest : quint8
{
    Open = 1,   // show these files
    Import = 2, // file these files into the image database
    // A stored image: patient ID and name, study, series and instance UID, file. Of one from the network also
    // the sender's title, the title that it called, and "1" when the image is new.
    Received = 3,
    // What a scanner's program tells: the name of its message, and for some messages two numbers.
    ScannerMessage = 4
};

class TInstanceChannel : public QObject
{
    Q_OBJECT
public:
    explicit TInstanceChannel(QObject* parent = nullptr);

    // True when this is the first instance, which takes requests from now on.
    bool Listen();
    // As Listen, but when there is a running instance already, it gets the request. One that is just closing
    // is waited for. While it is busy the user is told, and can take the request back.
    bool ListenOrSend(InstanceRequest request, const QStringList& values);
    // The function returns when the socket has the answer or is closed, or the user has waited enough.
    using Wait = std::function<void(QLocalSocket&)>;
    bool ListenOrSend(InstanceRequest request, const QStringList& values, const Wait& wait);

    // Hands a request to the running instance. False when there is none or it doesn't take the request.
    static bool Send(InstanceRequest request, const QStringList& values);

    // Takes the requests from now on, and answers whether it could. Whoever sends files for import gets the
    // answer after this, and may then use their names again. Senders of other requests don't wait, since what
    // they ask for may take long.
    using Receiver = std::function<bool(InstanceRequest request, const QStringList& values)>;
    void SetReceiver(Receiver receiver) { m_receiver = std::move(receiver); }

private:
    void Accept();

    QLocalServer m_server;
    Receiver m_receiver = [](InstanceRequest, const QStringList&) { return false; };
};
