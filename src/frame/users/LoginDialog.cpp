/*
 * Decides whether somebody has to log in and asks for name and password if so. LoginUser and
 * LoginAdministrator first have an administrator added where there is none, then run the dialog,
 * whose TryLogin closes it only on success. Who is logged in is kept by the shared accounts;
 * callers just learn whether it worked.
 */
#include "frame/users/LoginDialog.h"

#include "foundation/services/Guarded.h"
#include "foundation/texts/Texts.h"
#include "frame/FrameTexts.h"
#include "frame/startup/Edition.h"
#include "frame/startup/StartPicture.h"
#include "frame/users/UserDialogs.h"
#include "platform/Version.h"

#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

TKVULoginDialog::TKVULoginDialog(QWidget* parent, UserGroup group)
    : QDialog(parent)
    , m_group(group)
    , m_name(new QLineEdit(this))
    , m_password(new QLineEdit(this))
    , m_message(
          new QLabel(group == UserGroup::Administrator ? Text(text::AdministratorNeeded) : QString(), this))
{
    const QString product = Edition().productName + QStringLiteral(" v") + QLatin1String(kProgramVersion);
    setWindowTitle(product + QStringLiteral(" - ") + Text(text::Login));
    m_password->setEchoMode(QLineEdit::Password);

    auto* fields = new QFormLayout;
    fields->addRow(Text(text::LoginName), m_name);
    fields->addRow(Text(text::LoginPassword), m_password);

    auto* buttons = new QDialogButtonBox(this);
    QPushButton* login = buttons->addButton(Text(text::Login), QDialogButtonBox::AcceptRole);
    login->setDefault(true);
    buttons->addButton(Text(text::CloseLogin), QDialogButtonBox::RejectRole);
    // Goes to TryLogin instead of accept, so that the dialog stays open after a wrong entry.
    connect(buttons, &QDialogButtonBox::accepted, this, [this] { Guarded([this] { TryLogin(); }); });
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(24, 20, 24, 16);
    layout->setSpacing(12);
    AddProductHeader(*layout);
    layout->addLayout(fields);
    layout->addWidget(m_message);
    layout->addWidget(buttons);
    setMinimumWidth(340);
}

void TKVULoginDialog::TryLogin()
{
    const auto accounts = GetUserAccounts();
    const bool isRight = accounts->Login(m_name->text(), m_password->text()) == LoginResult::LoggedIn;
    // For UserGroup::User any account will do, administrators included; otherwise the group has to
    // be exactly the one asked for.
    if (isRight && (m_group == UserGroup::User || accounts->GetCurrentUser()->group == m_group))
        return accept();
    // A right password of the wrong group has logged that user in already, and Login throws while
    // somebody is logged in. Without this the next try would fail.
    accounts->Logout();
    // The message doesn't tell whether the name or the password is wrong.
    m_message->setText(Text(isRight ? text::AdministratorNeeded : text::LoginWrong));
    m_password->clear();
    m_password->setFocus();
}

bool LoginUser()
{
    const auto accounts = GetUserAccounts();
    if (!accounts->IsLoginRequired())
        return true;
    // Adding the first administrator doesn't replace the login: the dialog still follows.
    if (accounts->IsEmpty() && !TNewUserDialog::AddFirstAdministrator())
        return false;
    return TKVULoginDialog().exec() == QDialog::Accepted;
}

bool LoginAdministrator(QWidget* parent)
{
    const auto accounts = GetUserAccounts();
    if (!accounts->HasAdministrator() && !TNewUserDialog::AddFirstAdministrator(parent))
        return false;
    if (const auto user = accounts->GetCurrentUser(); user && user->group == UserGroup::Administrator)
        return true;
    // An ordinary user has to go before an administrator can log in. If the dialog is then
    // cancelled, that user isn't logged in again.
    accounts->Logout();
    return TKVULoginDialog(parent, UserGroup::Administrator).exec() == QDialog::Accepted;
}
