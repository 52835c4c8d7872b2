#pragma once

#include "print/parameters/PrintParam.h"

#include <QWidget>

class QComboBox;
class QLabel;
class QPushButton;
class QSpinBox;

// What is chosen for a print: a list for each thing that the printer can be asked for. Those that are seldom
// changed are shown on demand.
class TPrintChoices : public QWidget
{
    Q_OBJECT
public:
    using Change = std::function<void(TPrintParam&)>;

    explicit TPrintChoices(QWidget* parent = nullptr);

    // Paper needs only some of them.
    void Show(const TPrintParam& params, bool isPaper);

Q_SIGNALS:
    // The user has chosen something else.
    void Changed(const Change& change);
    void Resized(); // other choices are shown, which need more or less room

private:
    struct Field
    {
        PrintList list;
        QLabel* label;
        QComboBox* box;
    };

    void AddChoice(const PrintListRow& row);
    void ShowFields();

    std::vector<Field> m_fields;
    QLabel* m_mediumLabel;
    QComboBox* m_medium;
    QSpinBox* m_copies;
    QPushButton* m_more;
    bool m_showsAll = false;
    bool m_isPaper = false;
};
