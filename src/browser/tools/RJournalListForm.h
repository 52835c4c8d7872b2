#pragma once

#include "browser/tools/SqlTable.h"

#include <QDialog>

class QCheckBox;
class QComboBox;
class TDateField;
class QLabel;
class QPushButton;

// The journal of exposures, to look through and to hand on.
class TRJournalListForm : public QDialog
{
    Q_OBJECT
public:
    explicit TRJournalListForm(QWidget* parent = nullptr);

private:
    void Update();
    void UpdateCount();
    void Export();

    TSqlTableModel m_rows;
    TSqlTableView* m_table;
    QComboBox* m_body;
    QCheckBox* m_hasRange;
    TDateField* m_from;
    TDateField* m_to;
    QLabel* m_count;
    QPushButton* m_export;
};
