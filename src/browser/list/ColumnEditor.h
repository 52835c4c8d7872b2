// Lets the user choose and arrange the columns of a study browser.
#pragma once

#include "browser/rows/Columns.h"

#include <QDialog>

class QCheckBox;
class QComboBox;
class QLineEdit;
class QListWidget;
class QRadioButton;
class QToolButton;

// Each change is announced at once, so that the browser behind shows it. Whoever opened the editor restores
// the old layout unless the user accepts it.
class TColumnEditor : public QDialog
{
    Q_OBJECT
public:
    // Begins with the columns of one kind of row.
    TColumnEditor(const QString& browser, const BrowserLayout& layout, const BrowserLayout& designed,
        THeaderIndex header, QWidget* parent);

    const BrowserLayout& GetLayout() const { return m_layout; }
    // The kind of rows whose columns are being edited.
    THeaderIndex GetHeader() const;

Q_SIGNALS:
    void Changed();

private:
    QLayout* MakeList();
    QWidget* MakeProperties();
    QWidget* MakeOptions();

    TTagItems& Columns();
    TTagItem* GetColumn(); // the selected one, or null
    void ShowLevel();
    void ShowColumns(int selected);
    void ShowColumn();
    void ShowOptions();

    // Runs a change by the user, but not while the fields are being filled.
    void Edit(const std::function<void()>& change);
    void EditColumn(const std::function<void(TTagItem&)>& change);
    void Add();
    void Delete();
    void MoveBy(int step);
    void Choose(int choice);
    void Rename(const QString& text);
    void ReadTag();

    BrowserLayout m_layout;
    const BrowserLayout m_designed;
    bool m_isFilling = false;

    QComboBox* m_level;
    QListWidget* m_columns;
    QToolButton* m_delete;
    QToolButton* m_up;
    QToolButton* m_down;
    QWidget* m_properties;
    QComboBox* m_description;
    QLineEdit* m_group;
    QLineEdit* m_element;
    QComboBox* m_vr;
    QComboBox* m_order;
    QComboBox* m_alignment;
    QCheckBox* m_isHidden;
    QCheckBox* m_isFormatted;
    std::vector<std::pair<QCheckBox*, TDSOption>> m_options;
    QRadioButton* m_patientRoot;
    QRadioButton* m_patientStudyRoot;
};
