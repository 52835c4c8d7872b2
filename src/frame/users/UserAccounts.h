// The workstation's user accounts, and who is logged in.
#pragma once

#include "interfaces/RegisteredInterface.h"

#include <memory>
#include <vector>

enum class UserGroup
{
    Administrator = 0,
    User = 1
};

QString GroupToText(UserGroup group);
UserGroup TextToGroup(const QString& text); // in any case; raises for an unknown name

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

// Main thread only.
class TUserAccounts : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{FBEF0395-44F9-4F20-A2A6-C17DE909121F}";

    QString GetServiceName() const override { return QStringLiteral("UserAccounts"); }

    // Also an account of a group that only others know is one.
    bool IsEmpty() const { return m_users.empty() && !m_hasForeignUsers; }
    int GetUserCount() const { return static_cast<int>(m_users.size()); }
    const TUser& GetUser(int index) const { return *m_users.at(index); }
    bool UserExists(const QString& name) const; // letter case counts
    bool HasAdministrator() const;
    // Raises for a name that exists. With login required, only administrators may add accounts.
    void AddUser(const QString& name, UserGroup group, const QString& password);

    // Letter case counts neither in the name nor in the password. Raises while somebody is logged in.
    LoginResult Login(const QString& name, const QString& password);
    void Logout() { m_current.reset(); }
    std::shared_ptr<const TUser> GetCurrentUser() const { return m_current; }

    // Users must enter name and password before the program opens. Without an administrator nobody could
    // change the accounts any more, so that raises.
    bool IsLoginRequired() const { return m_loginRequired; }
    void SetLoginRequired(bool required);
    bool MayChangeAccounts() const;

    // The list is that of the file afterwards, empty when there is none. Whoever was logged in is not any
    // more.
    void LoadFromFile(const QString& fileName, const QString& section);
    // Accounts of a group that only others know stay in the file. A login that another program requires since
    // the load stays required. Passwords that an older file held in plain are stored as hashes.
    void SaveToFile(const QString& fileName, const QString& section);

private:
    void CheckMayChange() const;

    std::vector<std::shared_ptr<TUser>> m_users;
    std::shared_ptr<const TUser> m_current;
    bool m_loginRequired = false;
    bool m_loginRequiredInFile = false; // at the last load or save
    bool m_hasForeignUsers = false;
};

// Raises when the service is missing.
std::shared_ptr<TUserAccounts> GetUserAccounts();
