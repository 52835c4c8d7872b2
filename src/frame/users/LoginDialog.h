#pragma once

#include <QDialog>

class QLabel;
class QLineEdit;

// Asks for name and password and closes once they are right.
class TKVULoginDialog : public QDialog
{
    Q_OBJECT
public:
    explicit TKVULoginDialog(QWidget* parent = nullptr);

private:
    void TryLogin();

    QLineEdit* m_name;
    QLineEdit* m_password;
    QLabel* m_message;
};

// False when the user gave up. The first administrator gets his password here when none is configured.
bool LoginUser();
