/*
 * Shows the user accounts and lets them be changed through the one service that GetUserAccounts
 * returns. Both dialogs follow the same path: change the accounts in memory, then save them at
 * once. The list dialog reads the file again when it opens, after the dialog for a new user has
 * closed and after its checkbox was switched, so that its rows and buttons follow what is stored.
 */
#include "frame/users/UserDialogs.h"

#include "foundation/services/Guarded.h"
#include "foundation/services/Messages.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/users/LoginDialog.h"
#include "frame/users/UserAccounts.h"
#include "platform/DataFolder.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QTreeWidget>
#include <QVBoxLayout>

namespace {

void SaveAccounts()
{
    GetUserAccounts()->SaveToFile(DataPath(kUserAccountsIni), QStringLiteral("UserAccounts"));
}

// Whatever isn't Administrator gets the caption of plain users, so a further group would need its
// own case here.
QString CaptionOf(UserGroup group)
{
    return Text(group == UserGroup::Administrator ? text::AdministratorGroup : text::UserGroupName);
}

}

TUserAccountsDlg::TUserAccountsDlg(QWidget* parent)
    : QDialog(parent)
    , m_list(new QTreeWidget(this))
    , m_loginRequired(new QCheckBox(Text(text::UsersMustLogIn), this))
{
    m_list->setHeaderLabels({Text(text::LoginName), Text(text::GroupOfUser)});
    m_list->setRootIsDecorated(false);
    m_list->header()->setSectionResizeMode(0, QHeaderView::Stretch);

    auto* buttons = new QDialogButtonBox(this);
    m_add = buttons->addButton(Text(text::AddAUser), QDialogButtonBox::ActionRole);
    buttons->addButton(Text(text::OK), QDialogButtonBox::AcceptRole);
    // exec() returns once the dialog is closed. The list is read again even after a cancel.
    connect(m_add, &QPushButton::clicked, this, [this] {
        TNewUserDialog(this).exec();
        Refresh();
    });
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(m_loginRequired, &QCheckBox::toggled, this,
        [this](bool required) { Guarded([&] { SetLoginRequired(required); }); });

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_list);
    layout->addWidget(m_loginRequired);
    layout->addWidget(buttons);
    resize(460, 340);
    // Has to come last: it uses m_add, which has no value before the button is made.
    Refresh();
}

void TUserAccountsDlg::Refresh()
{
    const auto accounts = GetUserAccounts();
    Guarded([&] { accounts->Refresh(); }); // another program may have changed them
    m_list->clear();
    for (int i = 0; i < accounts->GetUserCount(); ++i) {
        const TUser& user = accounts->GetUser(i);
        // The list owns the row from here on, and clear() deletes it at the next refresh.
        new QTreeWidgetItem(m_list, {user.name, CaptionOf(user.group)});
    }
    m_add->setEnabled(accounts->MayChangeAccounts());
    m_add->setToolTip(Text(m_add->isEnabled() ? text::AddAUser : text::OnlyAdministratorsAdd));
    // setChecked emits toggled when the state changes. Unblocked, a mere reload would run
    // SetLoginRequired, with its login and its saving.
    const QSignalBlocker blocker(m_loginRequired);
    m_loginRequired->setChecked(accounts->IsLoginRequired());
}

// Only ticking the box asks for a login. Each way out refreshes: if the login is given up,
// IsLoginRequired() is still false, and the box loses its tick again.
void TUserAccountsDlg::SetLoginRequired(bool required)
{
    // The user has to enter a password, so that nobody locks a program that he can't open again.
    if (required && !LoginAdministrator(this))
        return Refresh();
    // Saving can fail after the change in memory has succeeded, so both calls share the handler.
    try {
        GetUserAccounts()->SetLoginRequired(required);
        SaveAccounts();
    } catch (...) {
        Refresh(); // the box shows what is in force
        throw;
    }
    Refresh(); // the login may have made a first administrator
}

TNewUserDialog::TNewUserDialog(QWidget* parent)
    : QDialog(parent)
    , m_name(new QLineEdit(this))
    , m_password(new QLineEdit(this))
    , m_confirmation(new QLineEdit(this))
    , m_administrator(new QRadioButton(CaptionOf(UserGroup::Administrator), this))
    , m_user(new QRadioButton(CaptionOf(UserGroup::User), this))
{
    setWindowTitle(Text(text::AddAUser));
    m_password->setEchoMode(QLineEdit::Password);
    m_confirmation->setEchoMode(QLineEdit::Password);
    m_user->setChecked(true);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel, this);
    // OK doesn't close the dialog by itself. AddUser does so at its end, and after differing
    // passwords or an exception the input stays for another try.
    connect(buttons, &QDialogButtonBox::accepted, this, [this] { Guarded([this] { AddUser(); }); });
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    // Nobody could log in without a name, and the next start would drop the account. The password of an
    // administrator guards what others may not do.
    QPushButton* ok = buttons->button(QDialogButtonBox::Ok);
    // A name of blanks keeps OK disabled. "Ann" without a password will do for a plain user, but
    // not for an administrator, whose password needs more than blanks.
    const auto update = [this, ok] {
        ok->setEnabled(!m_name->text().trimmed().isEmpty()
            && (m_user->isChecked() || !m_password->text().trimmed().isEmpty()));
    };
    for (QLineEdit* line : {m_name, m_password})
        connect(line, &QLineEdit::textChanged, ok, update);
    // Radio buttons of one parent exclude each other, so choosing either toggles m_user, and this
    // connection serves both.
    connect(m_user, &QRadioButton::toggled, ok, update);
    update();

    auto* layout = new QFormLayout(this);
    layout->setContentsMargins(24, 20, 24, 16);
    layout->addRow(Text(text::LoginName), m_name);
    layout->addRow(Text(text::LoginPassword), m_password);
    layout->addRow(Text(text::RepeatPassword), m_confirmation);
    layout->addRow(m_administrator);
    layout->addRow(m_user);
    layout->addRow(buttons);
}

void TNewUserDialog::AddUser()
{
    if (m_password->text() != m_confirmation->text()) {
        ShowMessage(Text(text::TheTwoPasswordsDiffer), MessageKind::Warning);
        return;
    }
    // The name loses its outer blanks, the password is passed as typed. A name that exists raises
    // here, before anything is saved.
    GetUserAccounts()->AddUser(m_name->text().trimmed(),
        m_administrator->isChecked() ? UserGroup::Administrator : UserGroup::User, m_password->text());
    SaveAccounts();
    accept();
}

bool TNewUserDialog::AddFirstAdministrator(QWidget* parent)
{
    TNewUserDialog dialog(parent);
    dialog.m_name->setText(GroupToText(UserGroup::Administrator));
    dialog.m_administrator->setChecked(true);
    // The group is fixed to administrator, so OK waits for a password, while the suggested name
    // can still be edited.
    dialog.m_user->setEnabled(false);
    dialog.m_password->setFocus();
    return dialog.exec() == QDialog::Accepted;
}
