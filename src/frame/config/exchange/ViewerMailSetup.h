#pragma once

#include "frame/FrameTexts.h"
#include "frame/config/ConfigBase.h"

#include <span>

enum class MailServerType
{
    POP3,
    IMAP
};

// An account of a mail server, through which images leave or come.
class TMailAccount
{
    TConfigBase* const m_owner;
    const char* const m_section;
    const bool m_isReceiver;

public:
    TMailAccount(TConfigBase* owner, text::Number name, const char* section, bool isReceiver)
        : m_owner(owner)
        , m_section(section)
        , m_isReceiver(isReceiver)
        , Name(name)
    {
    }

    const text::Number Name; // as the user reads it
    ConfigValue<bool> Active{m_owner, m_section, "active", true};
    ConfigValue<QString> Host{m_owner, m_section, "MailServerHost", {}, {.limit = Trimmed}};
    ConfigValue<QString> Port{m_owner, m_section, m_isReceiver ? "MailPort" : "MailServerPort",
        m_isReceiver ? QStringLiteral("110") : QStringLiteral("25"), {.limit = Trimmed}};
    ConfigValue<QString> UserName{m_owner, m_section, "UserName", {}, {.limit = Trimmed}};
    ConfigValue<QString> Password{m_owner, m_section, "UserPassword", {}, Secret()};
    ConfigValue<QString> Address{
        m_owner, m_section, m_isReceiver ? "MailAddress" : "SenderMailAddress", {}, {.limit = Trimmed}};
    ConfigValue<bool> UseSSL{m_owner, m_section, "UseSSL", false};
    ConfigValue<QString> RootCertificate{m_owner, m_section, "RootCertificate", {}, {.limit = Trimmed}};
    ConfigValue<MailServerType> ServerType{
        m_owner, m_section, "ServerType", MailServerType::POP3, {OnlyOf(m_isReceiver)}};
    ConfigValue<bool> UseStartTLS{m_owner, m_section, "UseStartTLS", false, {OnlyOf(!m_isReceiver)}};

    // Whether the account has all that it can't work without.
    bool IsComplete() const;
    // Whether the user wants the account, as the file says.
    bool IsWanted(IDataReader& file) const;

    // The rules of a password, which is enciphered in the file. One that can't be read stays there until
    // another is typed.
    static ConfigRules<QString> Secret();
    static bool IsUnreadable(const QString& secret);

private:
    static unsigned OnlyOf(bool isOfThisKind) { return isOfThisKind ? 0u : unsigned(InMemory); }
};

// DICOM images by e-mail: the accounts, and how the mails are encrypted. A program that fetches them reads
// the same file.
class TViewerMailSetup : public TConfigBase
{
public:
    TViewerMailSetup();

    TMailAccount Receivers[4] = {{this, text::MainAccount, "Receiver", true},
        {this, text::SecondAccount, "Receiver2", true}, {this, text::ThirdAccount, "Receiver3", true},
        {this, text::OnlineAccount, "Receiver4", true}};
    ConfigValue<QString> GnuPGKeyRingPath{
        this, "Receiver", "GnuPGKeyRingPath", {}, Folder()}; // empty: the user's own
    ConfigValue<int> CheckInterval{this, "Receiver", "CheckInterval", 30, {.limit = Clamp(1, 1000)}}; // s

    TMailAccount Senders[3] = {{this, text::MainAccount, "Sender", false},
        {this, text::SecondAccount, "Sender2", false}, {this, text::ThirdAccount, "Sender3", false}};
    ConfigValue<int> MaxMailSizeInMB{
        this, "Sender", "MaxMailSizeInMB", 8, {.limit = UsualSize, .limitAt = LimitAt::Set}};
    ConfigValue<QString> Xmailer{this, "Sender", "Xmailer", QStringLiteral("Korvu DicomMail")};
    ConfigValue<bool> SendMSNs{this, "Sender", "SendMSNs", false};

    ConfigValue<bool> UseStandardPorts{this, "GnuPG", "UseStandardPorts", false};
    ConfigValue<QString> GnuPGPath{
        this, "GnuPG", "Path", {}, Folder()}; // empty: the one that the system finds
    ConfigValue<QString> GnuPGPassphrase{this, "GnuPG", "Passphrase", {}, TMailAccount::Secret()};

    // Nothing here reads this: it is kept for the files of older installations.
    ConfigValue<QString> MailTempPath{this, "GnuPG", "MailTempPath", {}, Folder()};

    QString Correct() override;

protected:
    void Migrate(IDataReader& reader, IDataWriter& writer) override;
    void Complete(IDataReader& reader, IDataWriter& writer) override;
    bool HoldsSecrets() const override { return true; }

private:
    static ConfigRules<QString> Folder();
    static int UsualSize(const int& size) { return size < 0 || size > 100 ? 20 : size; }
};

TViewerMailSetup& MailSetup();
