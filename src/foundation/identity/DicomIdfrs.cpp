/*
 * Collects the texts that identify a patient, study, series or image and looks up the key of each
 * as it is set. The creating functions build on one another, each adding one level. The patient
 * key depends on the study as well, so it is looked up again when either of the two changes.
 */
#include "foundation/identity/DicomIdfrs.h"

#include "foundation/identity/IDService.h"
#include "foundation/identity/ImagedPatient.h"
#include "foundation/identity/Namesakes.h"
#include "interfaces/DataItem.h"

int GetPatientKey(const IDataItem& item)
{
    ImagedPatient patient{{.id = item.GetPatientID(), .name = item.GetPatientName()}, {}};
    // The birth date is fetched only without an ID, as that is when it decides between patients of
    // one name.
    if (patient.identity.id.trimmed().isEmpty())
        patient.birthDate = PatientOf(item).birthDate;
    return RememberPatient(patient, GetIDService().GetStudyKey(item.GetStudyInstanceUID()));
}

TDicomIdfrs TDicomIdfrs::CreateForStudy(
    const QString& patientID, const QString& patientName, const QString& studyInstanceUID)
{
    TDicomIdfrs result;
    result.SetPatient(patientID, patientName);
    result.SetStudyInstanceUID(studyInstanceUID);
    return result;
}

TDicomIdfrs TDicomIdfrs::CreateForSeries(const QString& patientID, const QString& patientName,
    const QString& studyInstanceUID, const QString& seriesInstanceUID)
{
    TDicomIdfrs result = CreateForStudy(patientID, patientName, studyInstanceUID);
    result.SetSeriesInstanceUID(seriesInstanceUID);
    return result;
}

TDicomIdfrs TDicomIdfrs::CreateForInstance(const QString& patientID, const QString& patientName,
    const QString& studyInstanceUID, const QString& seriesInstanceUID, const QString& sopInstanceUID)
{
    TDicomIdfrs result = CreateForSeries(patientID, patientName, studyInstanceUID, seriesInstanceUID);
    result.SetSOPInstanceUID(sopInstanceUID);
    return result;
}

TDicomIdfrs TDicomIdfrs::CreateForItem(const IDataItem& item)
{
    const QString uid = item.GetSOPInstanceUID();
    // The file name takes the place of a missing UID, so that such pictures don't all share the
    // key of the empty text.
    TDicomIdfrs result = CreateForInstance(item.GetPatientID(), item.GetPatientName(),
        item.GetStudyInstanceUID(), item.GetSeriesInstanceUID(), uid.isEmpty() ? item.GetFileName() : uid);
    // Has to come last: SetPatient and SetStudyInstanceUID would replace the key by what they
    // find. The colons reach the free function, which the member of the same name hides.
    result.SetPatientKey(::GetPatientKey(item));
    return result;
}

void TDicomIdfrs::SetPatient(const QString& patientID, const QString& patientName)
{
    m_patient = PatientIdentity{.id = patientID, .name = patientName};
    // Before the study is set its key is -1; SetStudyInstanceUID then repeats the search, so
    // either order of the setters ends with both known.
    m_patientKey = FindPatientKey(*m_patient, m_studyKey);
}

void TDicomIdfrs::SetStudyInstanceUID(const QString& uid)
{
    m_studyInstanceUID = uid;
    m_studyKey = GetIDService().GetStudyKey(uid);
    // Without a patient there is nothing to search for, and a key stored by SetPatientKey stays.
    if (m_patient)
        m_patientKey = FindPatientKey(*m_patient, m_studyKey);
}

void TDicomIdfrs::SetSeriesInstanceUID(const QString& uid)
{
    m_seriesInstanceUID = uid;
    m_seriesKey = GetIDService().GetSeriesKey(uid);
}

void TDicomIdfrs::SetSOPInstanceUID(const QString& uid)
{
    m_sopInstanceUID = uid;
    m_instanceKey = GetIDService().GetInstanceKey(uid);
}
