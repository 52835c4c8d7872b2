/*
 * Reads, finds, writes and removes patients in the table dicpat, and builds the conditions by
 * which other queries pick one patient. Both loaders use the same column list and hand the first
 * row to one reader. Saving goes by the id: a negative one inserts a row and takes over its new
 * id, any other updates the row of that id. Names and IDs are trimmed and cut alike for saving and
 * for the search for one patient.
 */
#include "database/records/DBPatient.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlFilter.h"

namespace {

// Read takes these columns by position, so a column added, removed or moved here must change
// there, too.
const QLatin1String kSelect(
    "SELECT id, insertdate, tag00100010, tag00100020, tag00100030, tag00100032, tag00100040, "
    "tag00101040 FROM dicpat");

// One of the letters of the standard, else NULL.
QVariant SexValue(QChar sex)
{
    // The blank of a new record gives no code and so becomes NULL.
    return SexCode(sex).isEmpty() ? QVariant() : QVariant(QString(sex));
}

}

QString SexCode(const QString& text)
{
    // "male" gives "M" and " f" gives "F", while "x" and an empty text give an empty one.
    const QString letter = text.trimmed().left(1).toUpper();
    return QLatin1String("MFO").contains(letter) ? letter : QString();
}

void TDBPatient::LoadByID(int patientDBID, IConnection connection)
{
    if (patientDBID < 0)
        throw Exception(QStringLiteral("Invalid PatientDBID Value: (%1)").arg(patientDBID));
    TSqlQuery query(connection ? connection : GetConnection(), kSelect + QStringLiteral(" WHERE id = :id"));
    if (!query.Bind("id", patientDBID).ExecFirst())
        throw EAbort(QStringLiteral("PatientDBID not found"));
    Read(query);
}

void TDBPatient::LoadByNameAndID(const QString& name, const QString& patientID, IConnection connection)
{
    TSqlFilter filter;
    filter.AddText(QStringLiteral("tag00100010"), name.trimmed(), Wildcards::Any);
    filter.AddText(QStringLiteral("tag00100020"), patientID.trimmed(), Wildcards::Any);
    // Wildcards can match several rows, of which only the first is read: the exact match sorts as
    // 0 before the others as 1, and among equals the lowest id wins.
    TSqlQuery query(connection ? connection : GetConnection(),
        kSelect + filter.Where()
            + QStringLiteral(
                " ORDER BY IIF(UPPER(tag00100010) = :name AND UPPER(tag00100020) = :patid, 0, 1), id"));
    query.Bind("name", DbUpper(name.trimmed())).Bind("patid", DbUpper(patientID.trimmed()));
    if (!filter.BindTo(query).ExecFirst())
        throw EAbort(QStringLiteral("Patient not found - '%1'/'%2'").arg(name, patientID));
    Read(query);
}

bool TDBPatient::Exists(const QString& name, const QString& patientID, IConnection connection)
{
    TSqlFilter filter;
    if (!name.isEmpty())
        filter.AddText(QStringLiteral("tag00100010"), name, Wildcards::Any);
    if (!patientID.isEmpty())
        filter.AddText(QStringLiteral("tag00100020"), patientID, Wildcards::Any);
    TSqlQuery query(connection ? connection : GetConnection(),
        QStringLiteral("SELECT FIRST 1 id FROM dicpat") + filter.Where());
    return filter.BindTo(query).ExecFirst();
}

int TDBPatient::Save(IConnection connection)
{
    const bool isNew = id < 0;
    TSqlQuery query(connection ? connection : GetConnection(),
        isNew ? QStringLiteral(
            "INSERT INTO dicpat (tag00100010, tag00100020, tag00100030, tag00100040, tag00101040) "
            "VALUES (:name, :patid, :birthdate, :sex, :address) RETURNING id, insertdate")
              : QStringLiteral(
                  "UPDATE dicpat SET tag00100010 = :name, tag00100020 = :patid, tag00100030 = :birthdate, "
                  "tag00100040 = :sex, tag00101040 = :address WHERE id = :id"));
    query.Bind("name", CutText(patientName.trimmed(), 255))
        .Bind("patid", CutText(patientID.trimmed(), 64))
        .Bind("birthdate", birthDate)
        .BindValue("sex", SexValue(sex))
        .Bind("address", CutText(address, 255));
    if (!isNew) {
        query.Bind("id", id).Exec();
        return id;
    }
    if (!query.ExecFirst())
        throw EDataBaseError(QStringLiteral("The new patient got no id."));
    // From here on the record counts as stored, so another Save updates this row instead of adding
    // a second one.
    id = query.GetInt(0);
    insertDate = query.GetDateTime(1);
    return id;
}

void TDBPatient::Read(const TSqlQuery& row)
{
    id = row.GetInt(0);
    insertDate = row.GetDateTime(1);
    patientName = row.GetText(2);
    patientID = row.GetText(3);
    birthDate = row.GetDateTime(4).date();
    birthTime = row.GetText(5);
    const QString letter = row.GetText(6).trimmed();
    sex = letter.isEmpty() ? QChar(u' ') : letter.front();
    address = row.GetText(7);
}

int RemovePatientWithoutStudies(int patientDBID, const IConnection& connection)
{
    return TSqlQuery(connection,
        "DELETE FROM dicpat WHERE id = :id AND NOT EXISTS (SELECT id FROM dicstud WHERE dicpatid = "
        "dicpat.id)")
        .Bind("id", patientDBID)
        .Exec();
}

void AddPatient(
    TSqlFilter& filter, const PatientIdentity& patient, const QString& nameColumn, const QString& idColumn)
{
    // Save cuts the same way: an ID of 70 characters is stored with 64 and would not be found by
    // its full text.
    const QString id = CutText(patient.id.trimmed(), 64);
    filter.AddText(nameColumn, CutText(patient.name.trimmed(), 255), Wildcards::None);
    filter.AddText(idColumn, id, Wildcards::None); // for its index; the exact comparison follows
    // A row may hold NULL for a missing ID, and "=" is never true for NULL, so an empty ID is left
    // to the condition above.
    if (!id.isEmpty())
        filter.Add(idColumn + QStringLiteral(" = %1"), id);
}

void AddDateOfBirth(TSqlFilter& filter, const QDate& date)
{
    // Unlike "=", this also matches NULL with NULL, which finds the patient without a date. The
    // query must call dicpat "pat".
    filter.Add(QStringLiteral("pat.tag00100030 IS NOT DISTINCT FROM %1"),
        date.isValid() ? QVariant(QDateTime(date, QTime(0, 0), Qt::UTC)) : QVariant());
}
