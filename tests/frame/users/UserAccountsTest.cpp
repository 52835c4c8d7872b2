/*
 * Tests the user accounts: who may log in, what is kept in the file, and who may change accounts.
 * Most tests write a file as another program might have left it, load it, change something and
 * save it again. Saving is expected to merge the changes into what the file says by then, and to
 * respect the rights that follow from it.
 */
#include "frame/users/UserAccounts.h"
#include "platform/Exception.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// Has to agree with the section that Write puts at the head of the file.
const QString kSection = QStringLiteral("UserAccounts");

struct UserAccountsTest : testing::Test
{
    // Replaces the whole file, so entries of an earlier call are gone. This is how the tests play
    // another program that changes the file.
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
    // Initialized from the folder, which must therefore be declared before it.
    QString path = folder.filePath("UserAccounts.ini");
    TUserAccounts accounts;
};

}

TEST_F(UserAccountsTest, LoginAcceptsNameAndPasswordInAnyCase)
{
    accounts.AddUser("Anna", UserGroup::Administrator, "Geheim");
    accounts.AddUser("Bert", UserGroup::User, "other");

    // The order matters: only the last case may log in, because a login while somebody is logged
    // in throws, as the end of the test shows.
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
    // Three kinds of entries: one with a plain password, one with an unknown group, and one behind
    // the missing number 002. Only the first counts as an account.
    Write("User#000.Username=Old\r\nUser#000.Usergroup=administrator\r\nUser#000.Password=plain\r\n"
          "User#001.Username=Odd\r\nUser#001.Usergroup=Guest\r\n"
          "User#003.Username=BehindTheGap\r\nUser#003.Usergroup=User\r\n");
    accounts.LoadFromFile(path, kSection);
    ASSERT_EQ(accounts.GetUserCount(), 1);
    EXPECT_EQ(accounts.Login("old", "PLAIN"), LoginResult::LoggedIn);

    accounts.AddUser("New", UserGroup::User, "secret");
    // The name is already used in the file by the account that can't be read here. Its entry must
    // stay as it is.
    accounts.AddUser("Odd", UserGroup::User, "another of the name");
    accounts.SaveToFile(path, kSection);
    EXPECT_TRUE(Read().contains("User#001.Username=Odd\r\nUser#001.Usergroup=Guest\r\n"))
        << "a group that others know";
    EXPECT_FALSE(Read().contains("plain"));
    // In lower case, so that a password stored in capitals would be found too.
    EXPECT_FALSE(Read().toLower().contains("secret"));

    // Read by a new object, so the logins depend on what was saved and not on what was still in
    // memory.
    TUserAccounts loaded;
    loaded.LoadFromFile(path, kSection);
    ASSERT_GE(loaded.GetUserCount(), 2);
    EXPECT_EQ(loaded.Login("old", "plain"), LoginResult::LoggedIn);
    loaded.Logout();
    EXPECT_EQ(loaded.Login("new", "Secret"), LoginResult::LoggedIn);
}

TEST_F(UserAccountsTest, SavingChangesOnlyWhatWasChangedHere)
{
    const QByteArray chief = "User#000.Username=Chief\r\nUser#000.Usergroup=Administrator\r\n";
    Write(chief + "User#000.Password=old\r\nUser#001.Username=Gone\r\nUser#001.Usergroup=User\r\n");
    accounts.LoadFromFile(path, kSection);
    // Between loading and saving, somebody else gives the chief a new password and deletes the
    // other account. Saving must bring back neither the old password nor the deleted account.
    Write(chief + "User#000.Password=new\r\n");
    accounts.AddUser("Anna", UserGroup::User, "a");
    accounts.SaveToFile(path, kSection);
    EXPECT_FALSE(accounts.UserExists("Gone"));
    // The chief from the file and Anna, who was added here.
    EXPECT_EQ(accounts.GetUserCount(), 2);
    EXPECT_EQ(accounts.Login("Chief", "new"), LoginResult::LoggedIn);

    // What the file says by now decides who may change it.
    accounts.Logout();
    accounts.AddUser("Bert", UserGroup::User, "b");
    Write("LoginRequired=1\r\n" + chief);
    EXPECT_THROW(accounts.SaveToFile(path, kSection), Exception);
    EXPECT_TRUE(accounts.IsLoginRequired());
    EXPECT_FALSE(Read().contains("Bert"));
}

TEST_F(UserAccountsTest, TheInitialAdministratorIsSavedWithTheFirstAccount)
{
    // Plays two starts of the program. The second finds the administrator that the first has saved
    // and must not add another, which makes three accounts with Anna and Bert.
    for (const char* name : {"Anna", "Bert"}) {
        TUserAccounts started;
        started.LoadFromFile(path, kSection);
        started.AddInitialAdministrator("start");
        EXPECT_TRUE(started.HasAdministrator());
        started.AddUser(name, UserGroup::User, "a");
        started.SaveToFile(path, kSection);
    }
    accounts.LoadFromFile(path, kSection);
    EXPECT_EQ(accounts.GetUserCount(), 3);
}

TEST_F(UserAccountsTest, NobodyIsTheFirstAmongAccountsThatOnlyOthersKnow)
{
    // The group is unknown here, so the account can't be used. It still has to count, or the next
    // user could become administrator as if there were no accounts.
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
    // Needed before the next login, which would throw otherwise.
    accounts.Logout();
    accounts.Login("Admin", "a");
    EXPECT_NO_THROW(accounts.AddUser("X", UserGroup::User, "x"));
}
