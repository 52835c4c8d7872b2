#pragma once

#include "browser/discs/PasswordSheet.h"
#include "browser/tools/SqlTable.h"

#include <QDialog>

class QPushButton;

// The passwords of encrypted discs, the newest first. A lost sheet is printed again here.
class TPasswordListForm : public QDialog
{
    Q_OBJECT
public:
    explicit TPasswordListForm(QWidget* parent);

protected:
    void showEvent(QShowEvent* event) override;

private:
    class Rows;

    void Refresh();
    void Print();
    void ShowMenu(QPoint place);

    Rows* m_rows;
    TSqlTableView* m_table;
    QPushButton* m_print;
    TWorker<PasswordSheet> m_printer;
};

// Shows the only window of this kind, with what is in the database now.
void ShowPasswordList(QWidget* parent);
