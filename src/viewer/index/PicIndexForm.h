// The panel "Thumbnails".
#pragma once

#include "foundation/texts/TextNumbers.h"
#include "frame/panels/ExtForm.h"
#include "frame/panels/Panel.h"
#include "interfaces/DataContainer.h"

class QComboBox;
class QMenu;
class QToolButton;
class TPicIndex;
struct SeriesLook;

// All that is loaded of one patient, whose images the window shows. From here series are opened and closed.
class TPicIndexForm : public TExtForm, private IDataContainerEvents
{
    Q_OBJECT
public:
    explicit TPicIndexForm(QWidget* parent);

protected:
    void ShowView(const std::shared_ptr<IViewItem>& view) override;

private:
    void PatientRequested(const std::shared_ptr<TPatient>& patient) override;

    QToolButton* AddButton(QLayout& row, const char* icon, text::Number hint, void (TPicIndexForm::*press)());
    void ListPatients();
    void UpdateButtons();
    void FillEmptyWindow(); // with the patient who follows a closed one

    // By the user: the window follows.
    void ChoosePatient(int row);
    void ShowPriorPatient();
    void ShowNextPatient();
    void ShowPriorSeries();
    void ShowNextSeries();
    void CloseAll();

    // In the list of all series of the patient, from the one that the window shows first; -1: there is none.
    int FindNeighbour(int step) const;
    void ShowFrom(int series);

    void ShowImage(const std::shared_ptr<TInstance>& image);
    void OpenImage(const std::shared_ptr<TInstance>& image);
    void ShowInArea(const std::shared_ptr<TSeries>& series, int area);
    void ShowMenu(const QPoint& point);
    void AddLooks(QMenu& menu, const std::shared_ptr<TSeries>& series);

    QComboBox* m_patients;
    QToolButton* m_priorPatient;
    QToolButton* m_nextPatient;
    QToolButton* m_priorSeries;
    QToolButton* m_nextSeries;
    QToolButton* m_closeAll;
    TPicIndex* m_index;
    Subscription m_subscription;
};

void RegisterPicIndex();

// That of the window, which knows whose images the user works with there. Null in a window without panels.
TPicIndex* FindPicIndex(const IViewerWindow& window);
