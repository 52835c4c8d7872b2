#pragma once

#include "database/records/Stations.h"
#include "routing/mail/GnuPG.h"
#include "routing/mail/MailServer.h"
#include "routing/queue/OutgoingCopy.h"
#include "routing/queue/Sender.h"

class TMailFile;

// Sends images by e-mail to a station that has no DICOM line: as many in a mail as the settings allow. What
// is to be encrypted never leaves otherwise.
class TMailSender : public TSender
{
public:
    // Raises EAbort when the settings lack an account or the station's address is none.
    TMailSender(const TServerEntryDB& station, const JobProtocol& protocol, const QString& anonymizerKey);
    ~TMailSender() override;

    void Send(std::span<const JobImage> images, const std::stop_token& stop) override;

private:
    void Add(const JobImage& image, const std::stop_token& stop);
    void SendMail(const std::stop_token& stop);
    // Answers whether a server has taken the mail.
    bool Give(const QString& file, const std::stop_token& stop);

    const QString m_address;
    const QString m_key; // for the encryption; empty when mails leave readable
    const OutgoingForm m_form;
    GnuPGSettings m_gnuPG;
    QString m_program;
    struct Account
    {
        QString address;
        MailServer server;
    };
    std::vector<Account> m_accounts;
    qint64 m_largestMail = 0; // bytes

    std::unique_ptr<TMailFile> m_mail; // the one that is being written
    qint64 m_size = 0;
    std::vector<JobImage> m_images; // in that mail
    int m_number = 0;               // of the last image, counted over all mails
};

// The station that a job names by its title and address. Raises EAbort when it isn't in the list any more.
TServerEntryDB FindMailStation(const TSendJob& job);
