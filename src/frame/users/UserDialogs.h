// The list of user accounts, and the dialog that adds one.
#pragma once

#include <QDialog>

class QCheckBox;
class QLineEdit;
class QPushButton;
class QRadioButton;
class QTreeWidget;

class TUserAccountsDlg : public QDialog
{
    Q_OBJECT
public:
    explicit TUserAccountsDlg(QWidget* parent = nullptr);

private:
    void Refresh();
    void SetLoginRequired(bool required);

    QTreeWidget* m_list;
    QPushButton* m_add;
    QCheckBox* m_loginRequired;
};

class TNewUserDialog : public QDialog
{
    Q_OBJECT
public:
    explicit TNewUserDialog(QWidget* parent = nullptr);

    // Adds the account without which nobody could log in. False when the user gave up.
    static bool AddFirstAdministrator(QWidget* parent = nullptr);

private:
    void AddUser();

    QLineEdit* m_name;
    QLineEdit* m_password;
    QLineEdit* m_confirmation;
    QRadioButton* m_administrator;
    QRadioButton* m_user;
};
