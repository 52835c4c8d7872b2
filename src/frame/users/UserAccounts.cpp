#include "frame/users/UserAccounts.h"

#include "foundation/ini/IniFile.h"
#include "foundation/services/PluginServices.h"
#include "frame/users/PasswordHash.h"
#include "platform/AsciiCase.h"

#include <array>

namespace {

constexpr std::array kGroupNames = {"Administrator", "User"};
constexpr QLatin1String kLoginRequired("LoginRequired");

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

bool ReadLoginRequired(const TIniFile& file, const QString& section)
{
    return file.Value(section, kLoginRequired).value_or(QString()).toInt() != 0;
}

// Where an account stands in the file, or the first free place.
int IndexOf(const TIniFile& file, const QString& section, const TUser& user)
{
    for (int i = 0;; ++i) {
        const std::optional<QString> name = file.Value(section, UserKey(i, "Username"));
        if (!name
            || (*name == user.name
                && FindGroup(file.Value(section, UserKey(i, "Usergroup")).value_or(QString()))))
            return i;
    }
}

}

QString GroupToText(UserGroup group)
{
    return QLatin1String(kGroupNames.at(static_cast<int>(group)));
}

UserGroup TextToGroup(const QString& text)
{
    if (const auto group = FindGroup(text))
        return *group;
    throw Exception(QStringLiteral("Invalid Usergroup Parameter."));
}

bool TUserAccounts::UserExists(const QString& name) const
{
    return std::ranges::any_of(m_users, [&](const auto& user) { return user->name == name; });
}

bool TUserAccounts::HasAdministrator() const
{
    return std::ranges::any_of(
        m_users, [](const auto& user) { return user->group == UserGroup::Administrator; });
}

void TUserAccounts::AddUser(const QString& name, UserGroup group, const QString& password)
{
    CheckMayChange();
    if (UserExists(name))
        throw Exception(QStringLiteral("Username already exists."));
    m_users.push_back(std::make_shared<TUser>(TUser{name, group, HashPassword(password.trimmed())}));
}

LoginResult TUserAccounts::Login(const QString& name, const QString& password)
{
    if (m_current)
        throw Exception(QStringLiteral("Another User is already logged in."));

    // Names that differ only in case may both exist, so every account of the name is tried.
    bool known = false;
    for (const auto& user : m_users) {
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
    if (required == m_loginRequired)
        return;
    CheckMayChange();
    if (required && !HasAdministrator())
        throw Exception(QStringLiteral("Nobody can log in as an administrator yet."));
    m_loginRequired = required;
}

bool TUserAccounts::MayChangeAccounts() const
{
    return !m_loginRequired || IsEmpty() || (m_current && m_current->group == UserGroup::Administrator);
}

void TUserAccounts::CheckMayChange() const
{
    if (!MayChangeAccounts())
        throw Exception(QStringLiteral("Only administrators may change the user accounts."));
}

void TUserAccounts::LoadFromFile(const QString& fileName, const QString& section)
{
    m_users.clear();
    m_current.reset();
    const TIniFile file = TIniFile::Load(fileName);
    m_loginRequired = m_loginRequiredInFile = ReadLoginRequired(file, section);
    m_hasForeignUsers = false;

    for (int i = 0; file.Value(section, UserKey(i, "Username")); ++i) {
        const auto value = [&](const char* key) {
            return file.Value(section, UserKey(i, key)).value_or(QString());
        };
        const QString name = value("Username");
        const auto group = FindGroup(value("Usergroup"));
        m_hasForeignUsers |= !group;
        if (group && !name.isEmpty() && !UserExists(name))
            m_users.push_back(std::make_shared<TUser>(TUser{name, *group, value("Password")}));
    }
}

void TUserAccounts::SaveToFile(const QString& fileName, const QString& section)
{
    for (const auto& user : m_users)
        if (!IsPasswordHash(user->password))
            user->password = HashPassword(user->password);

    UpdateIniFile(fileName, [&](TIniFile& file) {
        if (m_loginRequired == m_loginRequiredInFile)
            m_loginRequired = ReadLoginRequired(file, section);
        file.SetValue(section, kLoginRequired, QString::number(m_loginRequired));
        for (const auto& user : m_users) {
            const int i = IndexOf(file, section, *user);
            file.SetValue(section, UserKey(i, "Username"), user->name);
            file.SetValue(section, UserKey(i, "Usergroup"), GroupToText(user->group));
            file.SetValue(section, UserKey(i, "Password"), user->password);
        }
    });
    m_loginRequiredInFile = m_loginRequired;
}

std::shared_ptr<TUserAccounts> GetUserAccounts()
{
    return RequireService<TUserAccounts>("IUserAccounts");
}
