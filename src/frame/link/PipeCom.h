// The workstation's link to the DICOM service program, which receives images and runs send jobs.
#pragma once

#include "frame/link/PipeClient.h"

#include <QTimer>

// What the service program tells: "<NEWIMAGERECEIVED>" and the fields of a stored image.
struct ServiceMessage
{
    QString command; // upper case
    QString data;
};
ServiceMessage ParseServiceMessage(const QString& text);

class TPipeCom : public QObject
{
    Q_OBJECT
public:
    explicit TPipeCom(QObject* parent = nullptr);

    // Tries at once, and every few seconds while there is no connection, since the service program may start
    // later.
    void Start();
    void Stop();

    // False when the service program can't be reached; the text is lost then.
    bool SendText(const QString& text);

Q_SIGNALS:
    void MessageReceived(const ServiceMessage& message);

private:
    TPipeClient m_client;
    QTimer m_retry;
};
