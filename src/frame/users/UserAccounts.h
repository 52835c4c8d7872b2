// The workstation's user accounts, and who is logged in.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <memory>
#include <optional>
#include <vector>

enum class UserGroup
{
    Administrator = 0,
    User = 1
};

QString GroupToText(UserGroup group);

struct TUser
{
    QString name;
    UserGroup group = UserGroup::User;
    QString password; // in its stored form
};

enum class LoginResult
{
    LoggedIn = 0,
    UnknownName = 2,
    WrongPassword = 3
};

struct AccountList
{
    std::vector<std::shared_ptr<const TUser>> users;
    bool hasForeignUsers = false; // of a group that only other programs know
    bool loginRequired = false;

    bool IsEmpty() const { return users.empty() && !hasForeignUsers; }
    std::shared_ptr<const TUser> Find(const QString& name) const; // letter case counts; null without one
    bool HasAdministrator() const;
};

// Several programs may use one file. Changes are made in memory first; saving puts them, and nothing else,
// into what the file holds by then. Main thread only.
class TUserAccounts : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{FBEF0395-44F9-4F20-A2A6-C17DE909121F}";

    QString GetServiceName() const override { return QStringLiteral("UserAccounts"); }

    bool IsEmpty() const { return m_list.IsEmpty(); }
    int GetUserCount() const { return static_cast<int>(m_list.users.size()); }
    const TUser& GetUser(int index) const { return *m_list.users.at(index); }
    bool UserExists(const QString& name) const { return m_list.Find(name) != nullptr; }
    bool HasAdministrator() const { return m_list.HasAdministrator(); }
    // Raises for a name that exists. With login required, only administrators may add accounts.
    void AddUser(const QString& name, UserGroup group, const QString& password);
    // This administrator stands in while nobody has an account, and is saved with the first one.
    void AddInitialAdministrator(const QString& password);

    // Letter case counts neither in the name nor in the password. Raises while somebody is logged in.
    LoginResult Login(const QString& name, const QString& password);
    void Logout() { m_current.reset(); }
    std::shared_ptr<const TUser> GetCurrentUser() const { return m_current; }

    // Users must enter name and password before the program opens. Without an administrator nobody could
    // change the accounts any more, so that raises.
    bool IsLoginRequired() const { return m_list.loginRequired; }
    void SetLoginRequired(bool required);
    bool MayChangeAccounts() const { return MayChange(m_list); }

    // Afterwards the list is that of the file, empty when there is none, and nobody is logged in.
    void LoadFromFile(const QString& fileName, const QString& section);
    // Reads the file again that was loaded. Whoever is logged in stays so as long as he has an account.
    void Refresh();
    // Raises, and the changes are lost, when what the file holds by now doesn't allow them. Accounts of a
    // group that only other programs know stay in it. Passwords that an older file held in plain become
    // hashes.
    void SaveToFile(const QString& fileName, const QString& section);

private:
    bool MayChange(const AccountList& list) const;
    void CheckMayChange(const AccountList& list) const;
    void Take(AccountList list);
    void ForgetChanges();

    QString m_fileName; // the file that was loaded
    QString m_section;
    AccountList m_list; // of the file as it was last read, with what isn't saved yet
    std::shared_ptr<const TUser> m_current;

    std::vector<std::shared_ptr<const TUser>> m_added; // and not saved yet
    std::optional<bool> m_newLoginRequired;
    std::shared_ptr<const TUser> m_initial;
};

// Raises when the service is missing.
std::shared_ptr<TUserAccounts> GetUserAccounts();
