/*
 * Loads the mail accounts and sees to it that those lacking something are switched off. Migrate()
 * removes placeholders from the file, Complete() fills in the values and decides which accounts
 * are active, and Correct() checks them again and returns a text that names the incomplete ones.
 * Passwords are deciphered on reading and enciphered on writing by the rules of Secret(). One that
 * can't be read is carried along behind a mark, so that saving doesn't destroy it.
 */
#include "frame/config/exchange/ViewerMailSetup.h"

#include "foundation/services/Log.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/config/ConfigPaths.h"
#include "frame/config/exchange/MailSecret.h"
#include "platform/DataFolder.h"

namespace {

// Marks the stored text of a password that can't be read. The text is written back as it was.
constexpr QChar kUnreadable(0xFFFF);

const QString kMissing = QStringLiteral("_"); // in the file, for a key without a value

bool IsBlank(const QString& text)
{
    return text.trimmed().isEmpty();
}

}

bool TMailAccount::IsUnreadable(const QString& secret)
{
    // U+FFFF isn't a character in Unicode, so no ordinary password starts with it.
    return secret.startsWith(kUnreadable);
}

ConfigRules<QString> TMailAccount::Secret()
{
    return {.flags = KeptByDefaults,
        .read = [](const IDataReader& file, const QString& key, const QString&) -> QString {
            const QString stored = file.ReadString(key, {});
            if (IsBlank(stored))
                return {};
            try {
                return DecryptMailPassword(stored);
            } catch (const Exception& error) {
                // Logged and not passed on, so that one password can't stop the reading of the
                // whole setup. The message names the key and the section, not the stored text.
                LogWarning(QStringLiteral("Configuration"),
                    QStringLiteral("%1 of [%2] can't be read: %3")
                        .arg(key, file.GetSection(), error.Message()));
                return kUnreadable + stored;
            }
        },
        .write =
            [](IDataWriter& file, const QString& key, const QString& secret) {
                // mid(1) takes off the mark and leaves the stored text; an empty password stays
                // empty. Enciphering a marked text would wrap it a second time, and even the right
                // key would no longer bring back the password.
                if (secret.isEmpty() || IsUnreadable(secret))
                    file.WriteString(key, secret.mid(1));
                else
                    file.WriteString(key, EncryptMailPassword(secret));
            }};
}

bool TMailAccount::IsComplete() const
{
    // Receivers need a user name and a password in addition. A password that can't be read isn't
    // blank and counts as present.
    const bool isSenderComplete = !IsBlank(Address) && !IsBlank(Host) && !IsBlank(Port);
    return isSenderComplete && (!m_isReceiver || (!IsBlank(UserName) && !IsBlank(Password)));
}

bool TMailAccount::IsWanted(IDataReader& file) const
{
    // This moves the reader to the account's section and leaves it there, so callers have to set
    // theirs again.
    file.SetSection(QLatin1String(m_section));
    return file.ReadBool(QStringLiteral("active"), Active);
}

TViewerMailSetup::TViewerMailSetup()
    : TConfigBase(kDicomMailIni)
{
}

ConfigRules<QString> TViewerMailSetup::Folder()
{
    return PathSetting({.flags = KeptByDefaults, .limit = Trimmed});
}

void TViewerMailSetup::Migrate(IDataReader& reader, IDataWriter& writer)
{
    for (const QString& section : reader.ReadSections()) {
        reader.SetSection(section);
        // Entries have the form "name=value". All that follows the first "=" is compared: "a=_" is
        // deleted, "a=_=b" stays.
        for (const QString& entry : reader.ReadSectionValues())
            if (entry.section(u'=', 1) == kMissing)
                writer.DeleteKey(section, entry.section(u'=', 0, 0));
    }
}

// Accounts that lack something are switched off here; the file learns of it when the user saves. Until then
// the file says which accounts he wants: the switch here may be off only because something was missing.
void TViewerMailSetup::Complete(IDataReader& reader, IDataWriter& writer)
{
    // Has to come first, because IsComplete() judges the values that are filled in here.
    FillIn(reader, writer);
    // IsWanted() falls back on the present Active when the file has no entry, so it is asked
    // before Active gets its new value.
    for (const std::span<TMailAccount> accounts : {std::span<TMailAccount>(Receivers), {Senders}})
        for (TMailAccount& account : accounts)
            account.Active = account.IsComplete() && account.IsWanted(reader);
}

QString TViewerMailSetup::Correct()
{
    QStringList incomplete;
    const auto check = [&](std::span<TMailAccount> accounts, text::Number kind) {
        for (TMailAccount& account : accounts) {
            // Accounts that are off aren't mentioned: the user hears about those he wanted.
            if (!account.Active || account.IsComplete())
                continue;
            account.Active = false;
            incomplete << Text(kind) + QStringLiteral(" - ") + Text(account.Name);
        }
    };
    check(Senders, text::MailSending);
    check(Receivers, text::MailReceiving);
    // Set on each check, whatever the value was before.
    Xmailer = QStringLiteral("Korvu Diagnostic Workstation 1.4.x");
    return incomplete.isEmpty() ? QString()
                                : Text(text::AccountsIncomplete).arg(incomplete.join(QStringLiteral(", ")));
}

TViewerMailSetup& MailSetup()
{
    return Config<TViewerMailSetup>();
}
