#pragma once

#include "database/connection/ViewerDM2.h"
#include "interfaces/PatientIdentity.h"

#include <QDateTime>

#include <optional>

class TSqlFilter;

// A study's row of the image database. Without a connection the operations take one to the current database.
class TDBStudy
{
public:
    explicit TDBStudy(int patientDBID = -1)
        : patientDBID(patientDBID)
    {
    }

    // Both raise EAbort when there is no such study.
    void LoadByID(int studyDBID, IConnection connection = {});
    // The same study may lie under two patients: without one it is that of any.
    void LoadByStudyInstanceUID(
        const QString& uid, IConnection connection = {}, const std::optional<PatientIdentity>& patient = {});

    // Adds the row when the record has none yet, else changes it; the patient stays. Answers the row's id.
    int Save(IConnection connection = {});

    int patientDBID;
    int id = -1;
    QDateTime insertDate;
    QString accessionNumber;
    QString studyDescription;
    QString referringPhysician;
    QDate studyDate;
    QTime studyTime;
    QString stationName;
    QString studyID;
    QString studyInstanceUID;
    int status = 0; // a number of StudyStates()

private:
    void Load(const TSqlFilter& filter, IConnection connection);
};

// The ids of the patient's studies, in ascending order.
std::vector<int> FindStudyIds(int patientDBID, const IConnection& connection);
