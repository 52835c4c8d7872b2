// A study that lies under the wrong patient is moved to another one.
#pragma once

#include "browser/correct/CorrectionForm.h"

class QLineEdit;
class QTreeWidget;

class TStudyMergeForm : public TCorrectionForm
{
    Q_OBJECT
public:
    TStudyMergeForm(const TDBStudy& study, const TDBPatient& patient, IViewerWindow& window, QWidget* parent);

    // Where the study is after the form was accepted.
    const TDBPatient& GetTarget() const { return m_target; }

protected:
    void Save() override;
    // Up and Down reach the list from the search field. So does Enter: the user looks whom he has found
    // before he saves.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* MakeSource() const;
    void Search();

    const TDBStudy m_study;
    const TDBPatient m_patient;
    TDBPatient m_target;
    QLineEdit* m_name;
    QTreeWidget* m_patients;
};
