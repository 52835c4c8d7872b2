/*
 * Writes rows of the journal table from image headers. Add builds its INSERT from five fixed
 * columns and those of kColumns, so that column names, placeholders and bound values stay in step,
 * while UpdateSOPInstanceUID moves existing rows to a new UID. Both work on the connection they
 * are given, or on one from GetConnection() when it is empty.
 */
#include "database/records/Journal.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlFilter.h"
#include "foundation/dicom/Dataset.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"

namespace {

// A column that takes an attribute's text, cut to the given length. The name serves as column and
// as parameter.
struct Column
{
    const char* name;
    DicomTag tag;
    int length;
};
constexpr Column kColumns[] = {
    {"sopinstanceuid", tag::SOPInstanceUID, 64},
    {"patientid", tag::PatientID, 64},
    {"body", 0x00180015, 40},
    {"recordposition", 0x00185101, 40},
    {"comment", 0x00204000, 100},
    {"thickness", 0x001811A0, 40},
    {"ma", 0x00181151, 40},
    {"kv", 0x00180060, 40},
    {"duration", 0x00181150, 40},
    {"dose", 0x00181152, 40},
    {"doseproduct", 0x0018115E, 40},
    {"doseindicator", 0x00181405, 40},
    {"sex", tag::PatientSex, 16},
};

}

void TRJournal::Add(const TDataset& image, IConnection connection)
{
    QStringList names{QStringLiteral("firstname"), QStringLiteral("lastname"), QStringLiteral("birthdate"),
        QStringLiteral("recorddate"), QStringLiteral("recordtime")};
    for (const Column& column : kColumns)
        names << QLatin1String(column.name);
    // The first colon stands in the template and the others come from the separator: "firstname,
    // lastname" is matched by ":firstname, :lastname".
    TSqlQuery query(connection ? connection : GetConnection(),
        QStringLiteral("INSERT INTO journal (%1) VALUES (:%2)")
            .arg(names.join(QLatin1String(", ")), names.join(QLatin1String(", :"))));
    const TDICOMPersonName name(image.GetString(tag::PatientName));
    query.Bind("firstname", CutText(name.givenName, 64))
        .Bind("lastname", CutText(name.familyName, 64))
        .Bind("birthdate", DateOfDicomText(image.GetString(tag::PatientBirthDate)))
        .Bind("recorddate", DateOfDicomText(image.GetString(tag::ContentDate)))
        .Bind("recordtime", CutText(DicomTimeToDisplayText(image.GetString(tag::ContentTime)), 40));
    for (const Column& column : kColumns)
        query.Bind(column.name, CutText(image.GetString(column.tag), column.length));
    query.Exec();
}

int TRJournal::UpdateSOPInstanceUID(const QString& oldUid, const QString& newUid, IConnection connection)
{
    // Checked before the database is touched: an empty old UID could match rows that have none,
    // and an empty new one would cut the rows off from their image.
    if (oldUid.trimmed().isEmpty() || newUid.trimmed().isEmpty())
        throw Exception(QStringLiteral("SOPInstance(s) not Assignd!"));
    TSqlQuery query(connection ? connection : GetConnection(),
        "UPDATE journal SET sopinstanceuid = :newuid WHERE sopinstanceuid = :olduid");
    return query.Bind("newuid", newUid.trimmed()).Bind("olduid", oldUid.trimmed()).Exec();
}
