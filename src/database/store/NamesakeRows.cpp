#include "database/store/NamesakeRows.h"

#include "database/connection/Schema.h"
#include "database/connection/SqlFilter.h"
#include "database/records/DBPatient.h"

#include <algorithm>

namespace {

constexpr const char* kNotes = "studybirthdate";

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
    TSqlQuery(connection, "DELETE FROM studybirthdate WHERE dicstudid = :study")
        .Bind("study", studyDBID)
        .Exec();
    TSqlQuery(connection, "INSERT INTO studybirthdate (dicstudid, birthdate) VALUES (:study, :birthdate)")
        .Bind("study", studyDBID)
        .Bind("birthdate", birthDate)
        .Exec();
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
    TSqlQuery part(connection, "SELECT id FROM dicstud WHERE dicpatid = :patient AND tag0020000D = :uid");
    if (!study.Bind("study", studyDBID).ExecFirst()
        || part.Bind("patient", patientDBID).Bind("uid", study.GetText(1)).ExecFirst())
        return;
    for (const char* statement : {"UPDATE dicstud SET dicpatid = :patient WHERE id = :study",
             "UPDATE dicseries SET dicpatid = :patient WHERE dicstudid = :study",
             "UPDATE dicinstance SET dicpatid = :patient WHERE dicstudid = :study"})
        TSqlQuery(connection, statement).Bind("patient", patientDBID).Bind("study", studyDBID).Exec();
    RemovePatientWithoutStudies(study.GetInt(0), connection);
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
    std::ranges::sort(rows, {}, [](const Row& row) { return std::pair(!row.birthDate.isValid(), row.id); });
    return rows;
}

std::optional<int> TNamesakeRows::Find(QDate birthDate) const
{
    const std::vector<Row> rows = FindRows();
    if (const auto same = std::ranges::find(rows, birthDate, &Row::birthDate);
        same != rows.end() && birthDate.isValid())
        return same->id;
    const auto dated = std::ranges::count_if(rows, [](const Row& row) { return row.birthDate.isValid(); });
    if (!birthDate.isValid() && dated == 1)
        return rows.front().id;
    if (std::size_t(dated) == rows.size() || (birthDate.isValid() && dated > 0))
        return {};
    const int undated = rows[dated].id;
    if (birthDate.isValid())
        TSqlQuery(m_connection, "UPDATE dicpat SET tag00100030 = :birthdate WHERE id = :id")
            .Bind("birthdate", birthDate)
            .Bind("id", undated)
            .Exec();
    return undated;
}

void TNamesakeRows::SortUndatedStudies() const
{
    const std::vector<Row> rows = FindRows();
    if (rows.size() < 2 || !HasTable(m_connection, kNotes))
        return;
    const bool isOnePatient = !rows[1].birthDate.isValid();
    std::optional<int> target;
    if (isOnePatient)
        target = rows.front().id;
    else if (!rows.back().birthDate.isValid())
        target = rows.back().id;

    TSqlFilter filter;
    AddPatient(filter, m_patient);
    filter.Add(QStringLiteral("noted.birthdate IS NULL"));
    if (target)
        filter.Add(QStringLiteral("pat.id <> %1"), *target);
    TSqlQuery query(m_connection,
        QStringLiteral("SELECT stud.id FROM dicpat pat JOIN dicstud stud ON stud.dicpatid = pat.id "
                       "JOIN studybirthdate noted ON noted.dicstudid = stud.id")
            + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<int> studies;
    while (query.Next())
        studies.push_back(query.GetInt(0));
    if (!target && !studies.empty())
        target = AddUndated();
    for (const int study : studies)
        GiveStudy(study, *target, m_connection);
}

int TNamesakeRows::AddUndated() const
{
    TDBPatient patient;
    patient.patientName = m_patient.name;
    return patient.Save(m_connection);
}
