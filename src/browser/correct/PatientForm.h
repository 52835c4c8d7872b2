// The user enters patients and studies into the image database, or corrects them.
#pragma once

#include "browser/correct/CorrectionForm.h"

class QCheckBox;
class QComboBox;
class QGroupBox;
class QLineEdit;
class TDateField;

enum class PatientTask
{
    NewPatient, // with a first study
    NewStudy,
    EditPatient,
    EditStudy
};

class TNewPatientForm : public TCorrectionForm
{
    Q_OBJECT
public:
    // New patients and studies come without ids. Where the patient's studies are given that the user knows,
    // in ascending order, nothing is changed when there are others.
    TNewPatientForm(PatientTask task, const TDBPatient& patient, const TDBStudy& study, IViewerWindow& window,
        QWidget* parent, std::optional<std::vector<int>> studies = {});

    // The patient and the study as they are stored, after the form was accepted.
    const TDBPatient& GetPatient() const { return m_result->patient; }
    const TDBStudy& GetStudy() const { return m_result->study; }

protected:
    void Save() override;

private:
    struct Records
    {
        TDBPatient patient;
        TDBStudy study;
    };

    QGroupBox* MakePatientGroup();
    QGroupBox* MakeStudyGroup();
    QWidget* MakePhysicians();
    void ShowRecords();
    Records ReadRecords() const;
    bool Check(const Records& now);
    bool MayHaveID(const TDBPatient& patient);
    bool Refuse(QWidget* field, const QString& text);
    void SaveEdited(const Records& now);
    void LoadPhysicians();
    void EditPhysicians();

    const PatientTask m_task;
    const Records m_before;
    std::shared_ptr<Records> m_result; // the thread that stores them may outlive the form
    const std::optional<std::vector<int>> m_studies;

    QLineEdit* m_familyName;
    QLineEdit* m_givenName;
    QLineEdit* m_patientID;
    TDateField* m_birthDate;
    QComboBox* m_sex;
    QLineEdit* m_address;

    QLineEdit* m_studyID;
    QLineEdit* m_accessionNumber;
    QCheckBox* m_countsAccessionNumbers;
    TDateField* m_studyDate;
    QLineEdit* m_description;
    QLineEdit* m_station;
    QComboBox* m_physician;
};
