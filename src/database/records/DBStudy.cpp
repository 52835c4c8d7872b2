/*
 * Loads and saves studies in the table dicstud and lists the ids of a patient's studies. Both ways
 * of loading only build a filter; one shared function runs the query and fills the record from the
 * first row. Saving inserts a record with a negative id, which then takes its id and insert date
 * from the database, and otherwise updates the row of that id. Texts are trimmed for the row only,
 * and the record keeps them as they were.
 */
#include "database/records/DBStudy.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlFilter.h"
#include "database/records/DBPatient.h"
#include "foundation/dicom/DicomDateTime.h"

namespace {

QTime ReadTime(const QString& text)
{
    try {
        return LooseDicomTimeToTime(text.trimmed());
    } catch (const Exception&) {
        // An unreadable time becomes an invalid one, so that it doesn't keep the whole study from
        // loading.
        return {};
    }
}

}

void TDBStudy::LoadByID(int studyDBID, IConnection connection)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("stud.id = %1"), studyDBID);
    Load(filter, std::move(connection));
}

void TDBStudy::LoadByStudyInstanceUID(
    const QString& uid, IConnection connection, const std::optional<PatientIdentity>& patient)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("stud.tag0020000D = %1"), uid);
    // These conditions name columns of "pat", which Load joins. Without a patient, a UID stored
    // under several of them gives whichever row the database returns first.
    if (patient)
        AddPatient(filter, *patient);
    Load(filter, std::move(connection));
}

void TDBStudy::Load(const TSqlFilter& filter, IConnection connection)
{
    // The outer join also finds a study whose patient row is missing, unless the filter asks for a
    // patient.
    TSqlQuery query(connection ? connection : GetConnection(),
        QStringLiteral(
            "SELECT stud.id, stud.dicpatid, stud.insertdate, stud.tag00080050, stud.tag00081030, "
            "stud.tag00080090, stud.tag00080020, stud.tag00080030, stud.tag00081010, stud.tag00200010, "
            "stud.tag0020000D, stud.tag79270100 FROM dicstud stud LEFT JOIN dicpat pat ON pat.id = "
            "stud.dicpatid")
            + filter.Where());
    if (!filter.BindTo(query).ExecFirst())
        throw EAbort(QStringLiteral("StudyInstanceUID not found"));
    id = query.GetInt(0);
    patientDBID = query.GetInt(1);
    insertDate = query.GetDateTime(2);
    accessionNumber = query.GetText(3);
    studyDescription = query.GetText(4);
    referringPhysician = query.GetText(5);
    studyDate = query.GetDateTime(6).date();
    studyTime = ReadTime(query.GetText(7));
    stationName = query.GetText(8);
    studyID = query.GetText(9);
    studyInstanceUID = query.GetText(10);
    // A stored 7 is read as 4 and a -1 as 0, and the next Save writes the limited value back.
    status = std::clamp(query.GetInt(11), 0, 4);
}

int TDBStudy::Save(IConnection connection)
{
    const bool isNew = id < 0;
    // The update leaves dicpatid out, so a changed patientDBID doesn't move a stored study to
    // another patient.
    TSqlQuery query(connection ? connection : GetConnection(),
        isNew ? "INSERT INTO dicstud (dicpatid, tag00080050, tag00081030, tag00080090, tag00080020, "
                "tag00080030, tag00081010, tag00200010, tag0020000D, tag79270100) "
                "VALUES (:patient, :accession, :description, :physician, :studydate, :studytime, :station, "
                ":studyid, :uid, :status) RETURNING id, insertdate"
              : "UPDATE dicstud SET tag00080050 = :accession, tag00081030 = :description, tag00080090 = "
                ":physician, tag00080020 = :studydate, tag00080030 = :studytime, tag00081010 = :station, "
                "tag00200010 = :studyid, tag0020000D = :uid, tag79270100 = :status WHERE id = :id");
    query.Bind("accession", CutText(accessionNumber.trimmed(), 64))
        .Bind("description", CutText(studyDescription.trimmed(), 255))
        .Bind("physician", CutText(referringPhysician.trimmed(), 255))
        .Bind("studydate", studyDate)
        .Bind("studytime", TimeToDicomTime(studyTime))
        .Bind("station", CutText(stationName.trimmed(), 64))
        .Bind("studyid", CutText(studyID.trimmed(), 64))
        .Bind("uid", studyInstanceUID.trimmed())
        .Bind("status", status);
    if (!isNew) {
        query.Bind("id", id).Exec();
        return id;
    }
    // The patient is bound only here, since the update has no such placeholder.
    if (!query.Bind("patient", patientDBID).ExecFirst())
        throw EDataBaseError(QStringLiteral("The new study got no id."));
    id = query.GetInt(0);
    insertDate = query.GetDateTime(1);
    return id;
}

std::vector<int> FindStudyIds(int patientDBID, const IConnection& connection)
{
    TSqlQuery query(connection, "SELECT id FROM dicstud WHERE dicpatid = :patient");
    std::vector<int> ids;
    for (query.Bind("patient", patientDBID).Exec(); query.Next();)
        ids.push_back(query.GetInt(0));
    // The query asks for no order, so sorting is what puts the lowest id first every time.
    std::ranges::sort(ids);
    return ids;
}
