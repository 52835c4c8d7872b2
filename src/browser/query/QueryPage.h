// The pages of the patient list. The window around them has the tabs, the fields to search by, and the line
// that tells what came of it.
#pragma once

#include "browser/query/FindSearchOptions.h"
#include "foundation/texts/TextNumbers.h"

#include <QWidget>

class QComboBox;
class QPushButton;

class TQueryPage : public QWidget
{
    Q_OBJECT
public:
    explicit TQueryPage(QWidget* parent = nullptr);

    // The fields in which the user says where to search: a database, a node or a disc. They stand beside the
    // tabs; the window takes them once.
    std::unique_ptr<QWidget> TakeChoices() { return std::move(m_choices); }

    // How the page reads the fields to search by. Nothing when it lists all there is.
    virtual std::optional<SearchTarget> GetTarget() const { return {}; }

    virtual void Open() = 0; // the user has turned to the page
    virtual void Search() = 0;
    // The page is in sight, after it was hidden or behind another one: the fields may say something else now.
    virtual void Update() { }
    virtual void ApplySettings() { }

Q_SIGNALS:
    void StatusChanged(const QString& text);

protected:
    void AddChoices(std::initializer_list<QWidget*> fields);

private:
    std::unique_ptr<QWidget> m_choices;
};

QPushButton* MakePageButton(text::Number caption, text::Number toolTip);
QComboBox* MakePlaceChoice(text::Number toolTip);
