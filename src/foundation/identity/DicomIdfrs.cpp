#include "foundation/identity/DicomIdfrs.h"

#include "foundation/identity/IDService.h"
#include "interfaces/DataItem.h"

namespace {

// A text that was never set would stand for any.
QString Known(const QString& text)
{
    return text.isNull() ? QStringLiteral("") : text;
}

}

int GetPatientKey(const IDataItem& item)
{
    return GetIDService().GetPatientKey(Known(item.GetPatientID()), Known(item.GetPatientName()));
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
    return CreateForInstance(Known(item.GetPatientID()), Known(item.GetPatientName()),
        Known(item.GetStudyInstanceUID()), Known(item.GetSeriesInstanceUID()),
        uid.isEmpty() ? Known(item.GetFileName()) : uid);
}

void TDicomIdfrs::SetPatient(const QString& patientID, const QString& patientName)
{
    m_patientID = patientID;
    m_patientName = patientName;
    m_patientKey = GetIDService().GetPatientKey(patientID, patientName);
}

void TDicomIdfrs::SetStudyInstanceUID(const QString& uid)
{
    m_studyInstanceUID = uid;
    m_studyKey = GetIDService().GetStudyKey(uid);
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
