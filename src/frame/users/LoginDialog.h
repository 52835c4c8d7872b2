#pragma once

#include "frame/users/UserAccounts.h"

#include <QDialog>

class QLabel;
class QLineEdit;

// Asks for name and password and closes once they are right. Somebody of the group is asked for; an
// administrator will always do.
class TKVULoginDialog : public QDialog
{
    Q_OBJECT
public:
    explicit TKVULoginDialog(QWidget* parent = nullptr, UserGroup group = UserGroup::User);

private:
    void TryLogin();

    const UserGroup m_group;
    QLineEdit* m_name;
    QLineEdit* m_password;
    QLabel* m_message;
};

// False when the user gave up. The first administrator gets his password here when none is configured.
bool LoginUser();
// The same for an administrator, who may be logged in already.
bool LoginAdministrator(QWidget* parent);
