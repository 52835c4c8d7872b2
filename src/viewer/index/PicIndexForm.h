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

// Lists all that is loaded of one patient, whose images the window shows. From here series are opened and
// closed.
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
    void FillEmptyWindow(); // shows the next patient after one was closed

    // What the user asks for here. The window follows.
    void ChoosePatient(int row);
    void ShowPriorPatient();
    void ShowNextPatient();
    void ShowPriorSeries();
    void ShowNextSeries();
    void CloseAll();

    // The place of the next series in this direction, among all of the patient. It counts from the series
    // that the window shows first. -1 when there is none.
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

// The thumbnails of the window, which know whose images the user works with there. Null in a window without
// panels.
TPicIndex* FindPicIndex(const IViewerWindow& window);
