/*
 * Deletes images, series, studies or patients from the current database and then their files.
 * DeleteImages does the work on the rows in one transaction: it collects the images, writes the
 * log, removes the rows and notes the files to be deleted. This order matters, because the log and
 * the lists of ids are selected through the very rows that are about to go. The files themselves
 * are removed after the commit.
 */
#include "database/store/ImageDelete.h"

#include "database/connection/Schema.h"
#include "database/records/DBPatient.h"
#include "database/store/DeletedFiles.h"
#include "database/store/ImageRows.h"
#include "database/store/StoreAccess.h"
#include "foundation/identity/IDService.h"
#include "foundation/services/Log.h"
#include "platform/UserName.h"

#include <QSysInfo>

namespace {

// The base has what NoteDeletedFiles needs; the ids of the image and its series serve to remove
// the rows and are cut off when the list is handed on.
struct StoredImage : DeletedImage
{
    int id;
    int series;
};

std::vector<StoredImage> FindStoredImages(const IConnection& connection, const TSqlFilter& filter)
{
    // The last column is 1 for an image marked as archived whose status is below 80, with a
    // missing status taken as 0: 'T' without a status gives 1, 'T' with 80 gives 0.
    TSqlQuery query(connection,
        QStringLiteral("SELECT ser.seriesfilename, inst.fileext, inst.tag00080018, inst.id, ser.id, "
                       "IIF(inst.archived = 'T' AND COALESCE(inst.archivestatus, 0) < 80, 1, 0)")
            + JoinedTables(ImageLevel::Image) + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<StoredImage> images;
    while (query.Next())
        images.push_back({{query.GetText(0), query.GetInt(1), query.GetText(2), query.GetInt(5) == 1},
            query.GetInt(3), query.GetInt(4)});
    return images;
}

// The alias has to be one that JoinedTables provides for the level, such as "ser" from the series
// down.
std::vector<int> FindIds(
    const IConnection& connection, const char* alias, ImageLevel level, const TSqlFilter& filter)
{
    TSqlQuery query(connection,
        QStringLiteral("SELECT %1.id").arg(QLatin1String(alias)) + JoinedTables(level) + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<int> ids;
    while (query.Next())
        ids.push_back(query.GetInt(0));
    return ids;
}

int RunFor(const IConnection& connection, const QString& statement, int id)
{
    return TSqlQuery(connection, statement).Bind("id", id).Exec();
}

int RemoveRows(const IConnection& connection, const TSqlFilter& filter, ImageLevel level,
    const std::vector<StoredImage>& images)
{
    int rows = 0;
    // LeaveSeries keeps the number of the deleted image in the series, and removes the series with
    // its last image. Study and patient stay.
    if (level == ImageLevel::Image) {
        for (const StoredImage& image : images)
            rows += RunFor(connection, "DELETE FROM dicinstance WHERE id = :id", image.id)
                + LeaveSeries(connection, image.series, image.number);
        return rows;
    }

    const bool withStudies = level <= ImageLevel::Study;
    // All ids of patients and studies are collected before the first row goes: the filter reaches
    // them through joins, and may find nothing afterwards. Below the study level both lists stay
    // empty, so that a study outlives its last series.
    const auto patients = withStudies ? FindIds(connection, "pat", level, filter) : std::vector<int>();
    const auto studies =
        withStudies ? FindIds(connection, "stud", ImageLevel::Study, filter) : std::vector<int>();
    for (const int series : FindIds(connection, "ser", ImageLevel::Series, filter)) {
        rows += RunFor(connection, "DELETE FROM dicinstance WHERE dicserid = :id", series);
        rows += RunFor(connection, "DELETE FROM dicseries WHERE id = :id", series);
    }
    const auto notes = studies.empty() ? std::vector<QString>() : FindStudyNotes(connection);
    for (const int study : studies) {
        rows += RunFor(connection, "DELETE FROM dicstud WHERE id = :id", study);
        // These rows aren't counted in the answer.
        for (const QString& table : notes)
            RunFor(connection, QStringLiteral("DELETE FROM %1 WHERE dicstudid = :id").arg(table), study);
    }
    // Comes last, as a patient can go only when the studies are gone. The patient of a deleted
    // study is tried as well, since that may have been the last one.
    for (const int patient : patients)
        rows += RemovePatientWithoutStudies(patient, connection);
    return rows;
}

void AddToLog(const IConnection& connection, const TImageKeys& keys, const TSqlFilter& filter,
    ImageLevel level, int instances, bool manually)
{
    // Name and ID as they stand in the database, and the study where there is one.
    const bool withStudy = level != ImageLevel::Patient && !keys.lastStudy;
    TSqlQuery found(connection,
        QStringLiteral("SELECT FIRST 1 pat.tag00100010, pat.tag00100020")
            + (withStudy ? QStringLiteral(", stud.tag00081030, stud.tag00080020, stud.tag0020000D")
                         : QString())
            + JoinedTables(level) + filter.Where());
    // Nothing was selected, so there is nothing to log.
    if (!filter.BindTo(found).ExecFirst())
        return;
    QStringList info;
    if (withStudy)
        info << found.GetText(2) << found.GetDateTime(3).date().toString(Qt::ISODate);
    // Without this, a study with no description would be logged as ", 2020-05-17" instead of
    // "2020-05-17".
    info.removeAll(QString());

    TSqlQuery(connection,
        "INSERT INTO deletelog (patientname, patientid, studyinstanceuid, seriesinstanceuid, sopinstanceuid, "
        "manuallydeleted, instancecount, info, machinename, username) "
        "VALUES (:name, :patient, :study, :series, :image, :manually, :instances, :info, :machine, :user)")
        .Bind("name", found.GetText(0))
        .Bind("patient", found.GetText(1))
        .Bind("study", withStudy ? found.GetText(4) : QString())
        .Bind("series",
            level >= ImageLevel::Series ? StripSeriesUIDSuffix(keys.seriesInstanceUID.trimmed()) : QString())
        .Bind("image", level == ImageLevel::Image ? keys.sopInstanceUID.trimmed() : QString())
        .Bind("manually", manually ? "T" : "F")
        .Bind("instances", instances)
        .Bind("info", info.join(QStringLiteral(", ")))
        .Bind("machine", CutText(QSysInfo::machineHostName(), 64))
        .Bind("user", CutText(SystemUserName(), 64))
        .Exec();
}

}

int DeleteImages(const TImageKeys& keys, ImageLevel level, bool manually)
{
    const TSqlFilter filter = SelectByKeys(keys, level);
    const ImageDatabase database = GetCurrentDatabase();
    int rows = 0;
    BalanceReserve(); // on a full disk, the deletion itself needs some room
    ChangeImages(database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        const std::vector<StoredImage> images = FindStoredImages(connection, filter);
        AddToLog(connection, keys, filter, level, static_cast<int>(images.size()), manually);
        rows = RemoveRows(connection, filter, level, images);
        // Noted in the same transaction as the deletion, so that the rows and the note of their
        // files are committed together.
        NoteDeletedFiles(connection, {images.begin(), images.end()});
        transaction.Commit();
    });
    // Not before the rows are committed: if the transaction fails, its exception skips this line,
    // and images that still have rows keep their files.
    RemoveDeletedFiles(database);
    return rows;
}
