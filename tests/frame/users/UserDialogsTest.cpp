/*
 * Tests that the check box for a required login stays checked only after an administrator has
 * logged in. The dialogs are modal and block the test, so a timer plays the user: it fills each
 * dialog that opens and presses its button. The box, the accounts and the right to change them are
 * compared after the last dialog has closed.
 */
#include "frame/users/UserDialogs.h"
#include "frame/users/UserAccounts.h"
#include "platform/DataFolder.h"
#include "support/ScopedService.h"

#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFile>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

// Fills each dialog that opens with the next texts, and closes it when there are none left.
class TypingUser
{
public:
    // The timer also runs in the event loops of the modal dialogs, which is how it reaches them
    // while the test is blocked.
    explicit TypingUser(const std::vector<QStringList>& texts)
        : m_texts(texts)
    {
        QObject::connect(&m_timer, &QTimer::timeout, [this] { Answer(); });
        m_timer.start(1);
    }

private:
    void Answer()
    {
        auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!dialog)
            return;
        // With no texts left the user gives up, so a dialog that asks again can't hold the test
        // forever.
        if (m_texts.empty())
            return dialog->reject();
        const auto fields = dialog->findChildren<QLineEdit*>();
        // Texts go to the fields in the order in which the dialog holds them, so there must not be
        // more texts than fields.
        for (qsizetype i = 0; i < m_texts.front().size(); ++i)
            fields[i]->setText(m_texts.front()[i]);
        // Removed before the click, so that a dialog which follows gets the next texts.
        m_texts.erase(m_texts.begin());
        dialog->findChild<QDialogButtonBox*>()->buttons().first()->click();
    }

    std::vector<QStringList> m_texts;
    QTimer m_timer;
};

}

TEST(UserAccountsDlg, RequiresALoginOnlyWhenAnAdministratorCanLogIn)
{
    const struct
    {
        const char* what;
        bool hasAdministrator;
        // One list for each dialog, in order. With {"User", "u"}, {"Admin", "a"}, the first login
        // is refused for lack of rights and the second counts.
        std::vector<QStringList> typed;
        bool required;
    } cases[] = {
        {"no administrator is made", false, {}, false},
        {"the first one gets a password", false, {{"Boss", "b", "b"}, {"Boss", "b"}}, true},
        {"and must know it", false, {{"Boss", "b", "b"}, {"Boss", "c"}}, false},
        {"another user isn't enough", true, {{"User", "u"}}, false},
        {"the second try counts", true, {{"User", "u"}, {"Admin", "a"}}, true},
        {"nobody is without a name", false, {{"", "b", "b"}, {"", "b"}}, false},
        {"blanks around a name don't count", false, {{" Boss ", "b", "b"}, {"Boss", "b"}}, true},
    };
    for (const auto& c : cases) {
        // Otherwise the accounts of the case before would still be in the file.
        QFile::remove(DataPath(kUserAccountsIni));
        FillDataFolder();
        const auto accounts = std::make_shared<TUserAccounts>();
        const ScopedService<TUserAccounts> service(accounts);
        accounts->AddUser("User", UserGroup::User, "u");
        if (c.hasAdministrator)
            accounts->AddUser("Admin", UserGroup::Administrator, "a");

        TUserAccountsDlg dialog;
        auto* box = dialog.findChild<QCheckBox*>();
        // Must exist before the click, which returns only when the dialogs are closed.
        const TypingUser user(c.typed);
        box->click();
        EXPECT_EQ(accounts->IsLoginRequired(), c.required) << c.what;
        EXPECT_EQ(box->isChecked(), c.required) << c.what;
        // Holds either way: no login is required, or an administrator is logged in.
        EXPECT_TRUE(accounts->MayChangeAccounts()) << c.what;
    }
}
