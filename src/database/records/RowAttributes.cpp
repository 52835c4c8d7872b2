/*
 * Turns the record of a patient or a study into DICOM tags with their values. Dates, times and the
 * sex are converted on the way, while the other fields pass as they are. An empty field keeps its
 * entry, so the lists always have the same tags.
 */
#include "database/records/RowAttributes.h"

#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "foundation/dicom/DicomDateTime.h"

AttributeValues ValuesOf(const TDBPatient& patient)
{
    return {
        {tag::PatientName, patient.patientName},
        {tag::PatientID, patient.patientID},
        {tag::PatientBirthDate, DateToDicomDate(patient.birthDate)},
        {tag::PatientSex, patient.GetSexCode()},
    };
}

AttributeValues ValuesOf(const TDBStudy& study)
{
    return {
        {tag::AccessionNumber, study.accessionNumber},
        {tag::StudyDescription, study.studyDescription},
        {tag::ReferringPhysicianName, study.referringPhysician},
        {tag::StudyDate, DateToDicomDate(study.studyDate)},
        {tag::StudyTime, TimeToDicomTime(study.studyTime)},
        {tag::StudyID, study.studyID},
        {tag::StationName, study.stationName},
    };
}
