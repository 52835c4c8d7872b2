/*
 * Moves a stored study to the patient whom an arriving image names, if the image's own record of
 * corrections lists the name and ID under which the study still lies. FollowCorrection looks at
 * the values in the image first and returns before it takes a connection when none was corrected.
 * Then it searches for the study by its UID, and only when there is something to move does it find
 * or add the patient's row. One lock covers the search and the move.
 */
#include "database/correct/FollowCorrection.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlFilter.h"
#include "database/correct/Corrections.h"
#include "database/correct/HeaderCorrection.h"
#include "foundation/dicom/DicomObject.h"
#include "foundation/services/Log.h"

#include <mutex>

namespace {

TDBPatient FindOrAddPatient(const TDataset& image, const IConnection& connection)
{
    TDBPatient patient;
    patient.patientName = image.GetString(tag::PatientName);
    patient.patientID = image.GetString(tag::PatientID);
    patient.birthDate = QDate::fromString(image.GetString(tag::PatientBirthDate), QStringLiteral("yyyyMMdd"));
    if (const QString sex = image.GetString(tag::PatientSex); !sex.isEmpty())
        patient.sex = sex.front();

    // Only name and ID are looked for. A row that has both is taken even when its date of birth or
    // sex differs: these two count only for a new row.
    TSqlFilter filter;
    filter.AddText(QStringLiteral("tag00100010"), CutText(patient.patientName, 255), Wildcards::None);
    filter.AddText(QStringLiteral("tag00100020"), CutText(patient.patientID, 64), Wildcards::None);
    TSqlQuery query(connection, QStringLiteral("SELECT id FROM dicpat") + filter.Where());
    if (filter.BindTo(query).ExecFirst())
        patient.LoadByID(query.GetInt(0), connection);
    else
        patient.Save(connection);
    return patient;
}

// The study of the image under the patient that it had before.
std::optional<TDBStudy> FindOutdatedStudy(
    const TDataset& image, const QStringList& names, const QStringList& ids, const IConnection& connection)
{
    TSqlQuery query(connection,
        "SELECT stud.id, pat.tag00100010, pat.tag00100020 FROM dicstud stud JOIN dicpat pat ON pat.id = "
        "stud.dicpatid WHERE stud.tag0020000D = :uid");
    query.Bind("uid", image.GetString(tag::StudyInstanceUID));
    std::optional<TDBStudy> outdated;
    for (bool isRow = query.ExecFirst(); isRow; isRow = query.Next()) {
        const QString name = query.GetText(1);
        const QString id = query.GetText(2);
        // With the names Smith, Smiht and the ID 12, a row Smiht/12 is outdated. A row Smith/12
        // ends the search with nothing, even after an outdated one was found.
        if (name == names.front() && id == ids.front())
            return {};
        if (names.contains(name) && ids.contains(id))
            outdated.emplace().LoadByID(query.GetInt(0), connection);
    }
    return outdated;
}

}

bool FollowCorrection(const TDataset& image, const ImageDatabase& database)
{
    const QStringList names = ValuesSinceCorrections(image, tag::PatientName);
    const QStringList ids = ValuesSinceCorrections(image, tag::PatientID);
    if (names.size() + ids.size() == 2)
        return false; // nobody has corrected them

    static std::mutex mutex; // several images of a study may come side by side
    // Whoever waited here searches after the move, so the study isn't moved twice.
    const std::lock_guard lock(mutex);
    const IConnection connection = GetConnection(database.file);
    const std::optional<TDBStudy> study = FindOutdatedStudy(image, names, ids, connection);
    if (!study)
        return false;
    TCorrection{.database = database}.MoveStudy(*study, FindOrAddPatient(image, connection));
    LogInformation(QStringLiteral("Correction"),
        QStringLiteral("The study %1 has moved to the patient of an image that was corrected elsewhere.")
            .arg(study->studyInstanceUID));
    return true;
}
