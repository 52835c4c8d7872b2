/*
 * Keeps the journal table: Add writes a row from an image's header, UpdateSOPInstanceUID and
 * SetPatient change rows afterwards, and GetBodyParts lists what the body column holds. Rows are
 * tied to stored images by the SOP instance UID alone, which is why a changed UID must be passed
 * on before SetPatient can find the row. SetPatient works on the caller's connection, the others
 * on one from GetConnection().
 */
#include "database/records/RJournal.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlFilter.h"
#include "database/records/DBPatient.h"
#include "database/store/ImageSelection.h"
#include "foundation/dicom/ExposureValues.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"

namespace {

// A column filled from one attribute, with the longest text that Add puts into it. The name is
// used for the column and for its parameter.
struct Column
{
    const char* name;
    DicomTag tag;
    int length;
};
// Add walks this table twice, once for the statement and once for the values, so a new entry needs
// no other change there but must exist as a column of journal.
constexpr Column kColumns[] = {
    {"sopinstanceuid", tag::SOPInstanceUID, 64},
    {"patientid", tag::PatientID, 64},
    {"body", tag::BodyPartExamined, 40},
    {"recordposition", tag::ViewPosition, 40},
    {"comment", tag::ImageComments, 100},
    {"thickness", tag::BodyPartThickness, 40},
    {"ma", tag::XRayTubeCurrent, 40},
    {"kv", tag::KVP, 40},
    {"duration", tag::ExposureTime, 40},
    {"dose", tag::Exposure, 40},
    {"doseproduct", tag::ImageAndFluoroscopyAreaDoseProduct, 40},
    {"doseindicator", tag::RelativeXRayExposure, 40},
    {"sex", tag::PatientSex, 16},
};

}

QStringList TRJournal::GetBodyParts()
{
    // The comparison drops NULL as well as empty texts.
    TSqlQuery query(GetConnection(), "SELECT DISTINCT body FROM journal WHERE body > '' ORDER BY 1");
    query.Exec();
    QStringList parts;
    while (query.Next())
        parts << query.GetText(0);
    return parts;
}

void TRJournal::Add(const TDataset& image)
{
    QStringList names{QStringLiteral("firstname"), QStringLiteral("lastname"), QStringLiteral("birthdate"),
        QStringLiteral("recorddate"), QStringLiteral("recordtime")};
    for (const Column& column : kColumns)
        names << QLatin1String(column.name);
    // Each name appears twice, as column and as parameter. The separator ", :" puts the colon
    // before every parameter but the first, whose colon is in the template.
    TSqlQuery query(GetConnection(),
        QStringLiteral("INSERT INTO journal (%1) VALUES (:%2)")
            .arg(names.join(QLatin1String(", ")), names.join(QLatin1String(", :"))));
    const TDICOMPersonName name(image.GetString(tag::PatientName));
    query.Bind("firstname", CutText(name.givenName, 64))
        .Bind("lastname", CutText(name.familyName, 64))
        .Bind("birthdate", DateOfDicomText(image.GetString(tag::PatientBirthDate)))
        .Bind("recorddate", DateOfDicomText(image.GetString(tag::ContentDate)))
        .Bind("recordtime", CutText(DicomTimeToDisplayText(image.GetString(tag::ContentTime)), 40));
    // These texts come through GetExposureText, and not straight from the header as the name and
    // dates above do.
    for (const Column& column : kColumns)
        query.Bind(column.name, CutText(GetExposureText(image, column.tag), column.length));
    query.Exec();
}

int TRJournal::UpdateSOPInstanceUID(const QString& oldUID, const QString& newUID)
{
    // An empty old UID could match rows without one, so nothing is sent to the database unless
    // both have a text.
    if (oldUID.trimmed().isEmpty() || newUID.trimmed().isEmpty())
        throw Exception(QStringLiteral("SOPInstance(s) not Assignd!"));
    return TSqlQuery(GetConnection(), "UPDATE journal SET sopinstanceuid = :new WHERE sopinstanceuid = :old")
        .Bind("new", newUID.trimmed())
        .Bind("old", oldUID.trimmed())
        .Exec();
}

// Finds the journal rows of the selected images first and then rewrites the patient's columns in
// each; the exposure values stay. It opens no transaction itself, so whether the updates hold
// together is up to the caller's connection.
void TRJournal::SetPatient(const IConnection& connection, const TSqlFilter& images, const TDBPatient& patient)
{
    // The outer join has the engine begin with the images, and not with the whole journal.
    TSqlQuery query(connection,
        QStringLiteral("SELECT journal.id") + JoinedTables(ImageLevel::Image)
            + QStringLiteral(" LEFT JOIN journal ON journal.sopinstanceuid = inst.tag00080018")
            + images.Where());
    images.BindTo(query).Exec();
    // All ids are gathered before the first UPDATE, so no row changes while the result is still
    // being read. An image without a journal row gives a NULL id from the outer join and is
    // skipped; one with two rows gives both ids.
    std::vector<int> rows;
    while (query.Next())
        if (!query.IsNull(0))
            rows.push_back(query.GetInt(0));

    const TDICOMPersonName name(patient.patientName);
    TSqlQuery update(connection,
        "UPDATE journal SET firstname = :firstname, lastname = :lastname, patientid = :patient, "
        "birthdate = :birthdate, sex = :sex WHERE id = :id");
    // The patient's values are bound once and serve every row; only the id changes from one
    // execution to the next.
    update.Bind("firstname", CutText(name.givenName, 64))
        .Bind("lastname", CutText(name.familyName, 64))
        .Bind("patient", CutText(patient.patientID, 64))
        .Bind("birthdate", patient.birthDate)
        .Bind("sex", patient.GetSexCode());
    for (const int row : rows)
        update.Bind("id", row).Exec();
}
