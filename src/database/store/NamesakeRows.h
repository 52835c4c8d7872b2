// Patients of one name without an ID, as animals often have none. Only two dates of birth make two of them:
// until they come, all studies are one patient's. Then each has a row, and so have the studies that give no
// date, for good, since nobody knows whose these are. So it is noted of each study which date its images
// give.
#pragma once

#include "database/connection/ViewerDM2.h"
#include "interfaces/PatientIdentity.h"

#include <QDate>

#include <optional>
#include <vector>

// An invalid date when none of its images gives one. Nothing of studies that a former version has stored, and
// without the table: such a study stays in its row.
std::optional<QDate> FindNotedDate(int studyDBID, const IConnection& connection);
void NoteDate(int studyDBID, QDate birthDate, const IConnection& connection);
// Its images have to be read to know it.
void ForgetDate(int studyDBID, const IConnection& connection);
// Studies of the patient of which no date is noted.
std::vector<int> FindUnsortedStudies(int patientDBID, const IConnection& connection);
// How many studies of the patient may be of somebody else, as they give no date. A single study is his.
int CountUndatedStudies(int patientDBID, const IConnection& connection);

// The study becomes that patient's, unless he has one of the same UID. Who is left without studies goes.
void GiveStudy(int studyDBID, int patientDBID, const IConnection& connection);

class TNamesakeRows
{
public:
    TNamesakeRows(PatientIdentity patient, IConnection connection);

    struct Row
    {
        int id;
        QDate birthDate;
    };
    std::vector<Row> FindRows() const;
    std::optional<int> Find(QDate birthDate) const;
    // To be called when a study has come, gone, or got a date.
    void Sort() const;

private:
    int AddUndated() const;

    const PatientIdentity m_patient;
    const IConnection m_connection;
};
