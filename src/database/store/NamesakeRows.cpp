#include "database/store/NamesakeRows.h"

#include "database/connection/Schema.h"
#include "database/connection/SqlFilter.h"
#include "database/records/DBPatient.h"

#include <algorithm>
#include <map>

namespace {

constexpr const char* kNotes = "studybirthdate";

void RunFor(int study, const char* statement, const IConnection& connection)
{
    TSqlQuery(connection, QLatin1String(statement)).Bind("study", study).Exec();
}

struct StudyOfRow
{
    int id;
    bool isUndated;  // its images were read, and none gives a date
    bool isDisputed; // there were two dates then
};

}

std::optional<QDate> FindNotedDate(int studyDBID, const IConnection& connection)
{
    if (!HasTable(connection, kNotes))
        return {};
    TSqlQuery query(connection, "SELECT birthdate FROM studybirthdate WHERE dicstudid = :study");
    return query.Bind("study", studyDBID).ExecFirst() ? std::optional(query.GetDateTime(0).date())
                                                      : std::nullopt;
}

void NoteDate(int studyDBID, QDate birthDate, const IConnection& connection)
{
    if (!HasTable(connection, kNotes))
        return;
    ForgetDate(studyDBID, connection);
    TSqlQuery(connection, "INSERT INTO studybirthdate (dicstudid, birthdate) VALUES (:study, :birthdate)")
        .Bind("study", studyDBID)
        .Bind("birthdate", birthDate)
        .Exec();
}

void ForgetDate(int studyDBID, const IConnection& connection)
{
    if (HasTable(connection, kNotes))
        RunFor(studyDBID, "DELETE FROM studybirthdate WHERE dicstudid = :study", connection);
}

std::vector<int> FindUnsortedStudies(int patientDBID, const IConnection& connection)
{
    const bool hasNotes = HasTable(connection, kNotes);
    TSqlQuery query(connection,
        hasNotes ? "SELECT stud.id FROM dicstud stud LEFT JOIN studybirthdate noted ON noted.dicstudid = "
                   "stud.id WHERE stud.dicpatid = :patient AND noted.id IS NULL"
                 : "SELECT id FROM dicstud WHERE dicpatid = :patient");
    query.Bind("patient", patientDBID).Exec();
    std::vector<int> studies;
    while (query.Next())
        studies.push_back(query.GetInt(0));
    return studies;
}

int CountUndatedStudies(int patientDBID, const IConnection& connection)
{
    if (!HasTable(connection, kNotes))
        return 0;
    TSqlQuery query(connection,
        "SELECT COUNT(*), COUNT(noted.id) FROM dicstud stud LEFT JOIN studybirthdate noted "
        "ON noted.dicstudid = stud.id AND noted.birthdate IS NULL WHERE stud.dicpatid = :patient");
    query.Bind("patient", patientDBID).ExecFirst();
    return query.GetInt(0) > 1 ? query.GetInt(1) : 0;
}

void GiveStudy(int studyDBID, int patientDBID, const IConnection& connection)
{
    TSqlQuery study(connection, "SELECT dicpatid, tag0020000D FROM dicstud WHERE id = :study");
    if (!study.Bind("study", studyDBID).ExecFirst())
        return;
    const int former = study.GetInt(0);
    TSqlQuery part(connection, "SELECT id FROM dicstud WHERE dicpatid = :patient AND tag0020000D = :uid");
    if (part.Bind("patient", patientDBID).Bind("uid", study.GetText(1)).ExecFirst())
        return;
    for (const char* statement : {"UPDATE dicstud SET dicpatid = :patient WHERE id = :study",
             "UPDATE dicseries SET dicpatid = :patient WHERE dicstudid = :study",
             "UPDATE dicinstance SET dicpatid = :patient WHERE dicstudid = :study"})
        TSqlQuery(connection, statement).Bind("patient", patientDBID).Bind("study", studyDBID).Exec();
    RemovePatientWithoutStudies(former, connection);
}

TNamesakeRows::TNamesakeRows(PatientIdentity patient, IConnection connection)
    : m_patient(std::move(patient))
    , m_connection(std::move(connection))
{
}

std::vector<TNamesakeRows::Row> TNamesakeRows::FindRows() const
{
    TSqlFilter filter;
    AddPatient(filter, m_patient);
    TSqlQuery query(
        m_connection, QStringLiteral("SELECT pat.id, pat.tag00100030 FROM dicpat pat") + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<Row> rows;
    while (query.Next())
        rows.push_back({query.GetInt(0), query.GetDateTime(1).date()});
    std::ranges::sort(rows, {}, &Row::id);
    return rows;
}

std::optional<int> TNamesakeRows::Find(QDate birthDate) const
{
    const std::vector<Row> rows = FindRows();
    const auto same = std::ranges::find(rows, birthDate, &Row::birthDate);
    return same == rows.end() ? std::nullopt : std::optional(same->id);
}

void TNamesakeRows::Sort() const
{
    if (!HasTable(m_connection, kNotes))
        return;
    std::map<int, std::vector<StudyOfRow>> studies;
    {
        TSqlFilter filter;
        AddPatient(filter, m_patient);
        TSqlQuery query(m_connection,
            QStringLiteral(
                "SELECT pat.id, stud.id, noted.id, noted.birthdate, noted.isdisputed FROM dicpat pat "
                "JOIN dicstud stud ON stud.dicpatid = pat.id "
                "LEFT JOIN studybirthdate noted ON noted.dicstudid = stud.id")
                + filter.Where());
        filter.BindTo(query).Exec();
        while (query.Next())
            studies[query.GetInt(0)].push_back(
                {query.GetInt(1), !query.IsNull(2) && query.IsNull(3), query.GetInt(4) == 1});
    }

    std::map<QDate, int> rows; // those of no date under an invalid one
    for (Row row : FindRows()) {
        if (row.birthDate.isValid() && !studies[row.id].empty()
            && std::ranges::all_of(studies[row.id], &StudyOfRow::isUndated)) { // whose date it was has left
            TSqlQuery(m_connection, "UPDATE dicpat SET tag00100030 = NULL WHERE id = :id")
                .Bind("id", row.id)
                .Exec();
            row.birthDate = {};
        }
        const auto [same, isFirst] = rows.emplace(row.birthDate, row.id);
        if (isFirst)
            continue;
        for (const StudyOfRow& study : studies[row.id])
            GiveStudy(study.id, same->second, m_connection);
        std::ranges::move(studies[row.id], std::back_inserter(studies[same->second]));
        studies[row.id].clear();
    }

    const bool hasUndated = rows.contains({});
    const std::size_t dated = rows.size() - hasUndated;
    if (dated == 0)
        return;
    std::optional<int> target;
    if (dated == 1)
        target = rows.rbegin()->second;
    else if (hasUndated)
        target = rows[{}];
    for (const auto& [row, ofRow] : studies)
        for (const StudyOfRow& study : ofRow) {
            if (!study.isUndated || (dated == 1 && study.isDisputed))
                continue;
            if (!target)
                target = AddUndated();
            if (row != *target)
                GiveStudy(study.id, *target, m_connection);
            if (dated > 1 && !study.isDisputed)
                RunFor(study.id, "UPDATE studybirthdate SET isdisputed = 1 WHERE dicstudid = :study",
                    m_connection);
        }
}

int TNamesakeRows::AddUndated() const
{
    TDBPatient patient;
    patient.patientName = m_patient.name;
    return patient.Save(m_connection);
}
