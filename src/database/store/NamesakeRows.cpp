/*
 * Finds the row of a patient by identity and date of birth, and moves a study from one patient's
 * row to another's.
 */
#include "database/store/NamesakeRows.h"

#include "database/connection/SqlFilter.h"
#include "database/records/DBPatient.h"

std::optional<int> FindNamesake(
    const PatientIdentity& patient, QDate birthDate, const IConnection& connection)
{
    TSqlFilter filter;
    AddPatient(filter, patient);
    AddDateOfBirth(filter, birthDate);
    // MIN answers a row even when nobody matches, with NULL in it. Of several matches the oldest
    // number wins.
    TSqlQuery query(connection, QStringLiteral("SELECT MIN(pat.id) FROM dicpat pat") + filter.Where());
    return filter.BindTo(query).ExecFirst() && !query.IsNull(0) ? std::optional(query.GetInt(0))
                                                                : std::nullopt;
}

void GiveStudy(int studyDBID, int patientDBID, const IConnection& connection)
{
    TSqlQuery study(connection, "SELECT dicpatid, tag0020000D FROM dicstud WHERE id = :study");
    if (!study.Bind("study", studyDBID).ExecFirst())
        return;
    // Read before the updates, which overwrite it.
    const int former = study.GetInt(0);
    TSqlQuery part(connection, "SELECT id FROM dicstud WHERE dicpatid = :patient AND tag0020000D = :uid");
    // This also ends the call when the study is already that patient's, since it then finds
    // itself.
    if (part.Bind("patient", patientDBID).Bind("uid", study.GetText(1)).ExecFirst())
        return;
    // Series and images repeat the patient's number, so all three tables must change together.
    for (const char* statement : {"UPDATE dicstud SET dicpatid = :patient WHERE id = :study",
             "UPDATE dicseries SET dicpatid = :patient WHERE dicstudid = :study",
             "UPDATE dicinstance SET dicpatid = :patient WHERE dicstudid = :study"})
        TSqlQuery(connection, statement).Bind("patient", patientDBID).Bind("study", studyDBID).Exec();
    // Comes last, because the former patient has the study until then.
    RemovePatientWithoutStudies(former, connection);
}
