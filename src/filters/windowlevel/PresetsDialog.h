// The list of window and level presets.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <QDialog>

class QDoubleSpinBox;
class QLineEdit;
class QPushButton;
class QTreeWidget;

// Either an entry is chosen from the list, or the fields below it are being edited. What is saved is stored
// at once.
class TWLPresetsDlg : public QDialog
{
    Q_OBJECT
public:
    explicit TWLPresetsDlg(QWidget* parent);

private:
    QPushButton* AddButton(class QHBoxLayout& row, text::Number text, void (TWLPresetsDlg::*press)());
    void Refresh(int selected);
    void UpdateButtons();
    int SelectedIndex() const;

    void BeginNew();
    void BeginEdit();
    void Delete();
    void Save();
    void EndEdit();

    QTreeWidget* m_list;
    QLineEdit* m_name;
    QDoubleSpinBox* m_window;
    QDoubleSpinBox* m_centre;
    QPushButton* m_new;
    QPushButton* m_edit;
    QPushButton* m_delete;
    QPushButton* m_save;
    QPushButton* m_cancel;
    bool m_isEditing = false;
    int m_edited = -1; // place of the entry; -1: a new one
};
