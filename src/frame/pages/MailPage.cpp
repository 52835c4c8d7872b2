/*
 * Builds the settings page for mail as a table of lines: one line is a function that adds the
 * account tabs for sending and receiving, the others tie a label to a single member of the setup.
 * EditCopy gives the page its own copy of TViewerMailSetup, and the fields, tabs and copy buttons
 * work on that. What a button copies from one account to another is therefore in force only when
 * the page is saved.
 */
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/config/exchange/ViewerMailSetup.h"
#include "frame/gui/PushButton.h"
#include "frame/pages/PageLines.h"
#include "frame/pages/RegisterPages.h"

#include <QTabWidget>

namespace {

const FieldOptions<QString> kLongText{.maxLength = 255};
const std::vector<Choice<MailServerType>> kServerTypes = {
    {QStringLiteral("POP3"), MailServerType::POP3}, {QStringLiteral("IMAP"), MailServerType::IMAP}};

// The lines that both sides share. The label of the address differs, and what only one side has
// comes last: for sending, the eight lines here are followed by UseStartTLS as the ninth.
std::vector<PageLine<TMailAccount>> AccountLines(
    text::Number address, std::vector<PageLine<TMailAccount>> more)
{
    using Account = TMailAccount;
    std::vector<PageLine<Account>> lines = {
        {text::UseAccount, &Account::Active},
        {text::MailServer, &Account::Host, kLongText},
        {text::MailPort, &Account::Port, {.kind = TextKind::Digits, .maxLength = 5}},
        {text::MailUserName, &Account::UserName, kLongText},
        {text::MailPassword, &Account::Password, {.kind = TextKind::Password, .maxLength = 100}},
        {address, &Account::Address, kLongText},
        {text::RootCertificate, &Account::RootCertificate, {.kind = TextKind::UsedFile, .maxLength = 255}},
        {text::EncryptedConnection, &Account::UseSSL},
    };
    lines.insert(lines.end(), more.begin(), more.end());
    return lines;
}

// A range given here goes before the one that the value has itself, since AddValue asks for the
// value's range only when the options have none.
FieldOptions<int> In(const QString& unit, const ConfigRange<int>& range)
{
    return {.range = range, .unit = unit};
}

QTabWidget* AddAccounts(
    TConfigPage& page, std::span<TMailAccount> accounts, const std::vector<PageLine<TMailAccount>>& lines)
{
    std::vector<std::pair<text::Number, std::function<void()>>> tabs;
    // Bound by reference, so that the fields edit the account in the page's configuration and not
    // a copy. The functions also refer to the caller's lines, which are a temporary: they have to
    // run before AddAccounts returns.
    for (TMailAccount& account : accounts)
        tabs.emplace_back(account.Name, [&page, &lines, &account] {
            for (const PageLine<TMailAccount>& line : lines)
                line.AddTo(page, account);
        });
    return page.AddTabs(tabs);
}

// Takes over only what both directions can share. Port, certificate, encryption and server type
// stay, since sending and receiving usually need different ones.
void Copy(const TMailAccount& from, TMailAccount& to)
{
    to.Host = from.Host.Get();
    to.UserName = from.UserName.Get();
    to.Password = from.Password.Get();
    to.Address = from.Address.Get();
}

void AddButton(TConfigPage& page, text::Number text, const std::function<void()>& click)
{
    QPushButton* const button = MakePushButton(text, click);
    button->setToolTip(Text(text::CopyAccountHint));
    button->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    page.AddWide({button});
}

// Most firms have one account for both ways: a button below each side copies what is shown there to the
// other.
void AddAllAccounts(TConfigPage& page, TViewerMailSetup& config)
{
    // Shared because sender and receiver are made before the tabs are. Had they copied the two
    // pointers, they would keep the null ones; this way they find the widgets when a button is
    // clicked.
    struct Sides
    {
        const QTabWidget* senders = nullptr;
        const QTabWidget* receivers = nullptr;
    };
    const auto sides = std::make_shared<Sides>();
    // Tabs are added in the order of the accounts, so the tab's index is also the account's: with
    // the second tab in front, this is Senders[1].
    const auto sender = [&config, sides]() -> TMailAccount& {
        return config.Senders[sides->senders->currentIndex()];
    };
    const auto receiver = [&config, sides]() -> TMailAccount& {
        return config.Receivers[sides->receivers->currentIndex()];
    };

    page.AddHeading(text::MailSending);
    sides->senders = AddAccounts(page, config.Senders,
        AccountLines(text::SendersAddress, {{text::StartEncrypted, &TMailAccount::UseStartTLS}}));
    AddButton(page, text::UseForReceiving, [=] { Copy(sender(), receiver()); });
    page.AddHeading(text::MailReceiving);
    page.AddWide(MakeNote([] { return Text(text::OfMailProgram); }));
    sides->receivers = AddAccounts(page, config.Receivers,
        AccountLines(text::ReceivingAddress,
            {{text::ServerType, &TMailAccount::ServerType, {.choices = kServerTypes}}}));
    AddButton(page, text::UseForSending, [=] { Copy(receiver(), sender()); });
}

}

PageRow MailPage()
{
    using Setup = TViewerMailSetup;
    return {.name = "DicomEmailConfigForm",
        .title = text::DicomEmail,
        .parent = text::DicomService,
        .make = EditCopy<Setup>(MailSetup,
            {
                {AddAllAccounts},
                {text::LookForMail, &Setup::CheckInterval, In(Text(text::Seconds), Clamp(1, 1000))},
                {text::ConfirmMails, &Setup::SendMSNs},
                {text::General},
                {text::LargestMail, &Setup::MaxMailSizeInMB, In(QStringLiteral("MB"), Clamp(1, 100))},
                {text::UsualPorts, &Setup::UseStandardPorts},
                {text::EncryptionProgram, &Setup::GnuPGPath,
                    {.kind = TextKind::UsedFolder, .maxLength = 255}},
                {text::FolderOfKeys, &Setup::GnuPGKeyRingPath,
                    {.kind = TextKind::UsedFolder, .maxLength = 255}},
                {text::Passphrase, &Setup::GnuPGPassphrase, {.kind = TextKind::Password, .maxLength = 100}},
            }),
        .hasDefaults = false};
}
