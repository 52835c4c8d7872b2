#pragma once

#include "browser/queue/JobListModel.h"
#include "foundation/texts/TextNumbers.h"

#include <QWidget>

class QHBoxLayout;
class QLabel;
class QPushButton;
class QTabWidget;
class QTreeView;

// A window with two pages: the jobs that aren't sent yet, and those that are. Closing only hides it.
class TJobWindow : public QWidget
{
    Q_OBJECT
protected:
    explicit TJobWindow(const QString& title);

    // For the jobs that aren't sent: greyed while none is selected, and on the other page.
    void AddButton(text::Number text, text::Number toolTip, std::function<void()> click);
    // The ids of the selected jobs that aren't sent, from the last row to the first.
    std::vector<int> GetSelected() const;
    // Selects the first row of each page where none is selected.
    void SelectSomething();

    TJobListModel m_waiting{this};
    TJobListModel m_sent{this};
    QLabel* m_message; // beside the buttons

private:
    QTreeView* AddPage(TJobListModel& jobs, text::Number title);
    void UpdateButtons();
    void ShowStatusInformation();

    QTabWidget* m_pages;
    QTreeView* m_waitingList;
    QTreeView* m_sentList;
    QLabel* m_statusInformation; // of the current job: the column is too narrow for most
    QHBoxLayout* m_buttonRow;
    std::vector<QPushButton*> m_buttons;
};
