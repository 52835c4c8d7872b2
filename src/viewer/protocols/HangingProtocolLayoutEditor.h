#pragma once

#include "viewer/protocols/HangableStudies.h"
#include "viewer/protocols/HangingProtocol.h"

#include <QDialog>

#include <map>

class QButtonGroup;
class QCheckBox;
class QComboBox;
class QGridLayout;
class QLineEdit;
class QSpinBox;

// The grid of a layout, and what each of its areas shows.
class THangingProtocolLayoutEditor : public QDialog
{
    Q_OBJECT
public:
    // Offers the descriptions of what is loaded.
    THangingProtocolLayoutEditor(const HangableStudies& studies, QWidget* parent);

    // False when there were no changes, or the user has given them up.
    bool Edit(THangingProtocolLayout& layout);

private:
    void MakeFields(const HangableStudies& studies);
    void ShowBoxes();
    void SelectBox(int index);
    void StoreSet(); // of the selected box
    void ChangeGrid();

    THangingProtocolLayout m_layout;
    // The choices by row and column, with those that a smaller grid has cut off: it may grow again.
    std::map<std::pair<int, int>, TDisplaySet> m_sets;
    int m_selected = 0;
    QLineEdit* m_name;
    QSpinBox* m_rows;
    QSpinBox* m_columns;
    QGridLayout* m_boxes;
    QButtonGroup* m_group;
    QComboBox* m_relation;
    QComboBox* m_description;
    QLineEdit* m_number;
    QCheckBox* m_requireRelated;
};
