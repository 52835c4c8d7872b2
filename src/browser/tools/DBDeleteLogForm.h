#pragma once

#include "browser/tools/SqlTable.h"

#include <QDialog>

class QCheckBox;
class QComboBox;
class TDateField;

// What was deleted from the image database: when, by whom, and on which computer.
class TDBDeleteLogForm : public QDialog
{
    Q_OBJECT
public:
    explicit TDBDeleteLogForm(QWidget* parent = nullptr);

private:
    void Update();
    void Export();

    TSqlTableModel m_rows;
    TSqlTableView* m_table;
    QCheckBox* m_hasRange;
    TDateField* m_from;
    TDateField* m_to;
    QComboBox* m_kind;
    QStringList m_constraints; // of the rows on display, as the list names them
};
