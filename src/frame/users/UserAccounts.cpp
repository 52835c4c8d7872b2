/*
 * Reads user accounts from a section of an ini file, logs users in and decides who may change the
 * accounts. Changes are made to the list in memory and noted separately in m_added and
 * m_newLoginRequired; SaveToFile applies these notes to the file as it is by then, so that
 * accounts written by others meanwhile are kept. Once a file is loaded, Refresh drops unsaved
 * notes and reads it again. Login does this too, so changes have to be saved before the next
 * login.
 */
#include "frame/users/UserAccounts.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/PluginServices.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/users/PasswordHash.h"
#include "platform/AsciiCase.h"

#include <array>

namespace {

// The position is the value of the UserGroup, and the names are what the file holds. Both lookups
// rely on this order.
constexpr std::array kGroupNames = {"Administrator", "User"};
constexpr QLatin1String kLoginRequired("LoginRequired");

// UserKey(7, "Username") gives "User#007.Username".
QString UserKey(int index, const char* value)
{
    return QStringLiteral("User#%1.%2").arg(index, 3, 10, QLatin1Char('0')).arg(QLatin1String(value));
}

std::optional<UserGroup> FindGroup(const QString& name)
{
    for (std::size_t i = 0; i < kGroupNames.size(); ++i)
        if (SameAsciiText(name, QLatin1String(kGroupNames[i])))
            return static_cast<UserGroup>(i);
    return {};
}

AccountList ReadAccounts(const TIniFile& file, const QString& section)
{
    AccountList list;
    list.loginRequired = file.Value(section, kLoginRequired).value_or(QString()).toInt() != 0;
    // Ends at the first number without a name entry: with 000 and 002 but no 001, only 000 is
    // read. An entry whose name is empty is skipped but doesn't end the loop.
    for (int i = 0; file.Value(section, UserKey(i, "Username")); ++i) {
        const auto value = [&](const char* key) {
            return file.Value(section, UserKey(i, key)).value_or(QString());
        };
        const QString name = value("Username");
        const auto group = FindGroup(value("Usergroup"));
        // Users of an unknown group aren't listed, but the list remembers that there are some. Of
        // entries with exactly the same name the first counts.
        list.hasForeignUsers |= !group;
        if (group && !name.isEmpty() && !list.Find(name))
            list.users.push_back(std::make_shared<TUser>(TUser{name, *group, value("Password")}));
    }
    return list;
}

void Append(TIniFile& file, const QString& section, const TUser& user)
{
    int i = 0;
    // Looks in the file, not in the list, so that entries which ReadAccounts skipped aren't
    // overwritten. The first free number also keeps the numbering without gaps.
    while (file.Value(section, UserKey(i, "Username")))
        ++i;
    file.SetValue(section, UserKey(i, "Username"), user.name);
    file.SetValue(section, UserKey(i, "Usergroup"), GroupToText(user.group));
    file.SetValue(section, UserKey(i, "Password"), user.password);
}

void HidePasswords(TIniFile& file, const QString& section)
{
    for (int i = 0; file.Value(section, UserKey(i, "Username")); ++i) {
        const QString group = file.Value(section, UserKey(i, "Usergroup")).value_or(QString());
        const QString password = file.Value(section, UserKey(i, "Password")).value_or(QString());
        // Passwords of unknown groups stay as they are, as another program may need to read them.
        if (FindGroup(group) && !IsPasswordHash(password))
            file.SetValue(section, UserKey(i, "Password"), HashPassword(password));
    }
}

std::shared_ptr<const TUser> MakeUser(const QString& name, UserGroup group, const QString& password)
{
    // Trimmed because Login trims what is typed; otherwise a password with a blank at its end
    // would never fit.
    return std::make_shared<TUser>(TUser{name, group, HashPassword(password.trimmed())});
}

void CheckIsFree(const AccountList& list, const QString& name)
{
    if (list.Find(name))
        throw Exception(Text(text::UserNameTaken));
}

void CheckHasAdministrator(const AccountList& list)
{
    if (!list.HasAdministrator())
        throw Exception(QStringLiteral("Nobody can log in as an administrator yet."));
}

}

QString GroupToText(UserGroup group)
{
    return QLatin1String(kGroupNames.at(static_cast<int>(group)));
}

std::shared_ptr<const TUser> AccountList::Find(const QString& name) const
{
    // Compares the exact spelling, unlike Login: "Ann" and "ann" are two accounts here.
    const auto found = std::ranges::find(users, name, [](const auto& user) { return user->name; });
    return found == users.end() ? nullptr : *found;
}

bool AccountList::HasAdministrator() const
{
    return std::ranges::any_of(
        users, [](const auto& user) { return user->group == UserGroup::Administrator; });
}

void TUserAccounts::AddUser(const QString& name, UserGroup group, const QString& password)
{
    CheckMayChange(m_list);
    CheckIsFree(m_list, name);
    // The same object goes into both lists: m_added for saving, m_list so that it counts at once.
    m_added.push_back(MakeUser(name, group, password));
    m_list.users.push_back(m_added.back());
}

void TUserAccounts::AddInitialAdministrator(const QString& password)
{
    if (!IsEmpty())
        return;
    // Lives in memory until SaveToFile. It isn't in m_added, because it is written only if the
    // file has no accounts by then either.
    m_initial = MakeUser(GroupToText(UserGroup::Administrator), UserGroup::Administrator, password);
    m_list.users.push_back(m_initial);
}

LoginResult TUserAccounts::Login(const QString& name, const QString& password)
{
    if (m_current)
        throw Exception(QStringLiteral("Another User is already logged in."));
    // Lets accounts and passwords that were changed in the file since the last read count.
    Refresh();

    // Names that differ only in case may both exist, so every account of the name is tried.
    bool known = false;
    for (const auto& user : m_list.users) {
        if (!SameAsciiText(user->name, name.trimmed()))
            continue;
        known = true;
        if (PasswordMatches(password.trimmed(), user->password)) {
            m_current = user;
            return LoginResult::LoggedIn;
        }
    }
    return known ? LoginResult::WrongPassword : LoginResult::UnknownName;
}

void TUserAccounts::SetLoginRequired(bool required)
{
    if (required == IsLoginRequired())
        return;
    CheckMayChange(m_list);
    // Without an administrator nobody could switch the requirement off again once it holds.
    if (required)
        CheckHasAdministrator(m_list);
    m_newLoginRequired = m_list.loginRequired = required;
}

bool TUserAccounts::MayChange(const AccountList& list) const
{
    // Looks the user up in the given list instead of trusting m_current. SaveToFile passes the
    // file's accounts, so somebody who is no longer an administrator there can't save.
    const auto user = m_current ? list.Find(m_current->name) : nullptr;
    return !list.loginRequired || list.IsEmpty() || (user && user->group == UserGroup::Administrator);
}

void TUserAccounts::CheckMayChange(const AccountList& list) const
{
    if (!MayChange(list))
        throw Exception(Text(text::OnlyAdministratorsAdd));
}

void TUserAccounts::Take(AccountList list)
{
    m_list = std::move(list);
    if (m_initial && m_list.IsEmpty())
        m_list.users.push_back(m_initial);
    // Points to the entry just read, with its present group. If the name is gone, this becomes
    // null and the user is logged out.
    if (m_current)
        m_current = m_list.Find(m_current->name);
}

void TUserAccounts::ForgetChanges()
{
    m_added.clear();
    m_newLoginRequired.reset();
}

void TUserAccounts::LoadFromFile(const QString& fileName, const QString& section)
{
    m_fileName = fileName;
    m_section = section;
    // Another file means other accounts, so nobody stays logged in.
    m_current.reset();
    m_initial.reset();
    Refresh();
}

void TUserAccounts::Refresh()
{
    if (m_fileName.isEmpty())
        return;
    ForgetChanges();
    Take(ReadAccounts(TIniFile::Load(m_fileName), m_section));
}

void TUserAccounts::SaveToFile(const QString& fileName, const QString& section)
{
    const auto change = [&](TIniFile& file) {
        AccountList now = ReadAccounts(file, section);
        // The rights were checked against the list in memory when the change was made; the file
        // may say something else by now.
        CheckMayChange(now);
        if (m_initial && now.IsEmpty()) {
            Append(file, section, *m_initial);
            // Added to now as well, so that the checks below see it: a new user can't take its
            // name, and it counts as the administrator that a required login needs.
            now.users.push_back(m_initial);
        }
        for (const auto& user : m_added) {
            CheckIsFree(now, user->name);
            Append(file, section, *user);
            now.users.push_back(user);
        }
        if (m_newLoginRequired.value_or(false))
            CheckHasAdministrator(now);
        // Without a new setting the file's own value is written back, not the one in memory.
        file.SetValue(
            section, kLoginRequired, QString::number(m_newLoginRequired.value_or(now.loginRequired)));
        // Comes last and covers the whole section, so any save also hashes plain passwords of
        // older entries.
        HidePasswords(file, section);
    };
    try {
        const TIniFile written = UpdateIniFile(fileName, change);
        ForgetChanges();
        Take(ReadAccounts(written, section));
    } catch (...) {
        // Brings memory back to what the loaded file holds, without the changes that failed,
        // before the caller gets the exception.
        Refresh();
        throw;
    }
}

std::shared_ptr<TUserAccounts> GetUserAccounts()
{
    return RequireService<TUserAccounts>("IUserAccounts");
}
