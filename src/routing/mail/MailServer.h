#pragma once

#include "routing/mail/MailFile.h"

#include <functional>
#include <stop_token>

// The server that takes the mails, and how the program logs on there.
struct MailServer
{
    QString host;
    int port = 25;
    QString userName = {}; // empty: without logging on
    QString password = {};
    bool useSSL = false;          // encrypted from the first byte
    bool useStartTLS = false;     // encrypted before anything of interest is said
    QString rootCertificate = {}; // a file; empty: those of the system
};

struct MailResult
{
    bool isTaken = false;
    bool isAnswered = false; // a server that has refused this mail may take others
    QString error = {};
};

// Waits until the server has taken the mail. Whether it may still leave is asked when the server wants to
// have it, and once more before its end, without which no server delivers it. Connections that are to be
// encrypted are never made without, and the server has to prove its name.
MailResult GiveMail(const QByteArray& head, const QString& file, const MailAddresses& addresses,
    const MailServer& server, const std::function<bool()>& mayLeave, const std::stop_token& stop);

// An address that a line of a mail or a command to the server can hold.
bool IsMailAddress(const QString& text);
