#pragma once

#include "print/parameters/PrintParam.h"

#include <QWidget>

class QLineEdit;
class QListWidget;
class QPushButton;

// The display formats of a printer. The user removes some, and adds others that he types.
class TDisplayFormatList : public QWidget
{
    Q_OBJECT
public:
    // The parameters must live as long.
    explicit TDisplayFormatList(TPrintParam& params);

private:
    void Add();
    void Delete();
    void Update();

    TPrintParam& m_params;
    QListWidget* m_list;
    QLineEdit* m_format; // what is selected or typed
    QPushButton* m_add;
    QPushButton* m_delete;
    QWidget* m_picture;
};
