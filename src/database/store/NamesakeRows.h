// Patients of one name without an ID, as animals often have none. Only two dates of birth make two of them:
// then each has a row, and so have the studies that give no date, since nobody knows whose these are. Until
// then all studies are one patient's. So it is noted of each of them which date its images give.
#pragma once

#include "database/connection/ViewerDM2.h"
#include "interfaces/PatientIdentity.h"

#include <QDate>

#include <optional>
#include <vector>

// An invalid date when none of its images gives one. Nothing of a study that a former version has stored.
std::optional<QDate> FindNotedDate(int studyDBID, const IConnection& connection);
void NoteDate(int studyDBID, QDate birthDate, const IConnection& connection);
// How many studies of the patient may be of somebody else, as they give no date. A single study is his.
int CountUndatedStudies(int patientDBID, const IConnection& connection);

// The study becomes that patient's, unless he has one of the same UID. Who is left without studies goes.
void GiveStudy(int studyDBID, int patientDBID, const IConnection& connection);

class TNamesakeRows
{
public:
    TNamesakeRows(PatientIdentity patient, IConnection connection);

    // The row for a study that gives this date of birth, or none. It takes over the first date that comes.
    // Nothing when a row has to be added.
    std::optional<int> Find(QDate birthDate) const;
    // To be called when a study has come or got a date.
    void SortUndatedStudies() const;

private:
    struct Row
    {
        int id;
        QDate birthDate;
    };
    std::vector<Row> FindRows() const; // those with a date first
    int AddUndated() const;

    const PatientIdentity m_patient;
    const IConnection m_connection;
};
