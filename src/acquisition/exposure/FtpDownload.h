#pragma once

#include <QString>

#include <stop_token>

struct FtpServer
{
    QString host; // "192.168.0.10", a port may follow
    QString user;
    QString password;
    bool isPassive = false; // the server needn't reach this machine
};

// Fetches a small file, or raises EAbort with a text for the user: after 10 seconds at the latest, and soon
// after the stop is requested. Steps are written to the log, but never the password.
void FetchByFtp(const FtpServer& server, const QString& remoteFile, const QString& localFile,
    const QString& logFile, const std::stop_token& stop);
