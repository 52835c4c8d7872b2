#include "frame/users/UserAccounts.h"
#include "platform/Exception.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

const QString kSection = QStringLiteral("UserAccounts");

struct UserAccountsTest : testing::Test
{
    void Write(const QByteArray& lines)
    {
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write("[UserAccounts]\r\n" + lines);
    }
    QByteArray Read()
    {
        QFile file(path);
        file.open(QIODevice::ReadOnly);
        return file.readAll();
    }
    QTemporaryDir folder;
    QString path = folder.filePath("UserAccounts.ini");
    TUserAccounts accounts;
};

}

TEST_F(UserAccountsTest, LoginAcceptsNameAndPasswordInAnyCase)
{
    accounts.AddUser("Anna", UserGroup::Administrator, "Geheim");
    accounts.AddUser("Bert", UserGroup::User, "other");

    const struct
    {
        const char* name;
        const char* password;
        LoginResult result;
    } cases[] = {
        {"carl", "geheim", LoginResult::UnknownName},
        {"anna", "other", LoginResult::WrongPassword},
        {"anna", "", LoginResult::WrongPassword},
        {" ANNA ", "gEHEIM", LoginResult::LoggedIn},
    };
    for (const auto& c : cases)
        EXPECT_EQ(accounts.Login(c.name, c.password), c.result) << c.name << " " << c.password;
    EXPECT_EQ(accounts.GetCurrentUser()->name, "Anna");
    EXPECT_THROW(accounts.Login("anna", "geheim"), Exception);
}

TEST_F(UserAccountsTest, FileKeepsAccountsAndNoPlainPassword)
{
    Write("User#000.Username=Old\r\nUser#000.Usergroup=administrator\r\nUser#000.Password=plain\r\n"
          "User#001.Username=Odd\r\nUser#001.Usergroup=Guest\r\n"
          "User#003.Username=BehindTheGap\r\nUser#003.Usergroup=User\r\n");
    accounts.LoadFromFile(path, kSection);
    ASSERT_EQ(accounts.GetUserCount(), 1);
    EXPECT_EQ(accounts.Login("old", "PLAIN"), LoginResult::LoggedIn);

    accounts.AddUser("New", UserGroup::User, "secret");
    accounts.AddUser("Odd", UserGroup::User, "another of the name");
    accounts.SaveToFile(path, kSection);
    EXPECT_TRUE(Read().contains("User#001.Username=Odd\r\nUser#001.Usergroup=Guest\r\n"))
        << "a group that others know";
    EXPECT_FALSE(Read().contains("plain"));
    EXPECT_FALSE(Read().toLower().contains("secret"));

    TUserAccounts loaded;
    loaded.LoadFromFile(path, kSection);
    ASSERT_GE(loaded.GetUserCount(), 2);
    EXPECT_EQ(loaded.Login("old", "plain"), LoginResult::LoggedIn);
    loaded.Logout();
    EXPECT_EQ(loaded.Login("new", "Secret"), LoginResult::LoggedIn);
}

TEST_F(UserAccountsTest, SavingKeepsTheLoginThatAnotherProgramRequires)
{
    Write("User#000.Username=Admin\r\nUser#000.Usergroup=Administrator\r\n");
    accounts.LoadFromFile(path, kSection);
    Write("LoginRequired=1\r\nUser#000.Username=Admin\r\nUser#000.Usergroup=Administrator\r\n");
    accounts.AddUser("New", UserGroup::User, "n");
    accounts.SaveToFile(path, kSection);
    EXPECT_TRUE(accounts.IsLoginRequired());
    EXPECT_TRUE(Read().contains("LoginRequired=1"));
}

TEST_F(UserAccountsTest, NobodyIsTheFirstAmongAccountsThatOnlyOthersKnow)
{
    Write("LoginRequired=1\r\nUser#000.Username=Chief\r\nUser#000.Usergroup=Supervisor\r\n");
    accounts.LoadFromFile(path, kSection);
    EXPECT_FALSE(accounts.IsEmpty());
    EXPECT_THROW(accounts.AddUser("Me", UserGroup::Administrator, "m"), Exception);
}

TEST_F(UserAccountsTest, OnlyAdministratorsChangeAccountsOnceLoginIsRequired)
{
    accounts.AddUser("User", UserGroup::User, "u");
    EXPECT_THROW(accounts.SetLoginRequired(true), Exception) << "nobody could undo it";
    accounts.AddUser("Admin", UserGroup::Administrator, "a");
    accounts.SetLoginRequired(true);
    EXPECT_THROW(accounts.AddUser("X", UserGroup::User, "x"), Exception);
    accounts.Login("User", "u");
    EXPECT_THROW(accounts.AddUser("X", UserGroup::User, "x"), Exception);
    EXPECT_THROW(accounts.SetLoginRequired(false), Exception);
    accounts.Logout();
    accounts.Login("Admin", "a");
    EXPECT_NO_THROW(accounts.AddUser("X", UserGroup::User, "x"));
}
