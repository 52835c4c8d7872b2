// The identity of one patient, study, series or image: its texts with their keys.
#pragma once

#include "interfaces/PatientIdentity.h"

#include <optional>

class IDataItem;

// What was never set is unknown: its key is -1, which stands for any. An empty text that was set stands for
// itself. The setters of texts look the key up; the setters of keys store it as given.
class TDicomIdfrs
{
public:
    TDicomIdfrs() = default;
    static TDicomIdfrs CreateForStudy(
        const QString& patientID, const QString& patientName, const QString& studyInstanceUID);
    static TDicomIdfrs CreateForSeries(const QString& patientID, const QString& patientName,
        const QString& studyInstanceUID, const QString& seriesInstanceUID);
    static TDicomIdfrs CreateForInstance(const QString& patientID, const QString& patientName,
        const QString& studyInstanceUID, const QString& seriesInstanceUID, const QString& sopInstanceUID);
    // Tells where a loaded item belongs. A text that its file lacks counts as empty. Pictures without an
    // instance UID are told apart by their file names.
    static TDicomIdfrs CreateForItem(const IDataItem& item);

    int GetPatientKey() const { return m_patientKey; }
    const std::optional<PatientIdentity>& GetPatient() const { return m_patient; }
    QString GetPatientID() const { return m_patient ? m_patient->id : QString(); }
    QString GetPatientName() const { return m_patient ? m_patient->name : QString(); }
    int GetStudyKey() const { return m_studyKey; }
    const QString& GetStudyInstanceUID() const { return m_studyInstanceUID; }
    int GetSeriesKey() const { return m_seriesKey; }
    const QString& GetSeriesInstanceUID() const { return m_seriesInstanceUID; }
    int GetInstanceKey() const { return m_instanceKey; }
    const QString& GetSOPInstanceUID() const { return m_sopInstanceUID; }

    void SetPatient(const QString& patientID, const QString& patientName);
    void SetStudyInstanceUID(const QString& uid);
    void SetSeriesInstanceUID(const QString& uid);
    void SetSOPInstanceUID(const QString& uid);
    void SetPatientKey(int key) { m_patientKey = key; }

private:
    int m_patientKey = -1;
    int m_studyKey = -1;
    int m_seriesKey = -1;
    int m_instanceKey = -1;
    std::optional<PatientIdentity> m_patient;
    QString m_studyInstanceUID;
    QString m_seriesInstanceUID;
    QString m_sopInstanceUID;
};

// The key of the patient to whom the item belongs by ID and name.
int GetPatientKey(const IDataItem& item);
