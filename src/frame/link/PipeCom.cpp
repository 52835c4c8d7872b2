/*
 * Joins TPipeClient to the text messages of the service program: outgoing text becomes ANSI bytes,
 * and incoming bytes become text that is split into command and data. Start tries to connect once
 * and leaves further tries to a timer.
 */
#include "frame/link/PipeCom.h"

#include "platform/AnsiText.h"

#include <QIODevice>

using namespace std::chrono_literals;

TPipeCom::TPipeCom(QObject* parent)
    : QObject(parent)
{
    m_client.SetPipeName(QStringLiteral("KORVUDCMSERVICE"));
    connect(&m_client, &TPipeClient::Received, this, [this](QIODevice& message) {
        Q_EMIT MessageReceived(ParseServiceMessage(AnsiToText(message.readAll())));
    });
    // Connect does nothing on a live connection, so the timer can run on until Stop.
    connect(&m_retry, &QTimer::timeout, this, [this] { m_client.Connect(); });
}

void TPipeCom::Start()
{
    m_client.Connect();
    m_retry.start(5s);
}

void TPipeCom::Stop()
{
    m_retry.stop();
    m_client.Disconnect();
}

bool TPipeCom::SendText(const QString& text)
{
    return m_client.Connect() && m_client.Write(TextToAnsi(text));
}

// The command stands between the first brackets; what follows is data, in which brackets have no meaning and
// are left out.
ServiceMessage ParseServiceMessage(const QString& text)
{
    // "<NewImage>7" gives the command "NEWIMAGE" and the data "7"; text before the first bracket
    // is dropped.
    ServiceMessage message;
    bool inCommand = false;
    bool inData = false;
    for (const QChar c : text) {
        if (c == '<') {
            inCommand = true;
        } else if (c == '>') {
            inCommand = false;
            inData = true;
        } else {
            if (inCommand)
                message.command += c;
            if (inData)
                message.data += c;
        }
    }
    message.command = message.command.toUpper();
    return message;
}
