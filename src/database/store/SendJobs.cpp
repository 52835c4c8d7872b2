/*
 * Keeps the queue of send jobs in the database. AddSendJobRow counts what there is to send and
 * adds a row, AddToJobs appends images to rows that exist, and KeysForJobs and SelectForJob
 * translate between patients and the keys that a job can hold. FindWaitingStudies reads the queue
 * and the routing rules to tell which studies are still needed. Two counters for the whole process
 * tell other threads of changes without a query.
 */
#include "database/store/SendJobs.h"

#include "database/records/DBPatient.h"
#include "database/store/ImageSelection.h"
#include "frame/services/ServiceAccessors.h"
#include "platform/NetworkAdapter.h"

#include <QDir>

namespace {

struct SelectedImages
{
    int count = 0;
    QDateTime studyDate; // of the newest study
};

// The count is 0 and the date NULL when nothing matches, as the aggregates answer one row even
// then.
SelectedImages SelectImages(const IConnection& connection, const TImageKeys& keys)
{
    const TSqlFilter filter = SelectByKeys(keys, LevelOf(keys));
    TSqlQuery query(connection,
        QStringLiteral("SELECT COUNT(*), MAX(stud.tag00080020)") + JoinedTables(ImageLevel::Image)
            + filter.Where());
    filter.BindTo(query).ExecFirst();
    return {query.GetInt(0), query.GetDateTime(1)};
}

}

int AddSendJobRow(const TSendJobRequest& request, const IConnection& connection, const QString& anonymizerKey,
    int lastChecked)
{
    // A job names either images of the database or something in the temporary folder. A folder
    // there counts the files directly in it, a file counts as one, and a name that doesn't exist
    // leaves the count at 0, which raises the error below.
    const bool isFile = !request.fileName.isEmpty();
    SelectedImages images;
    if (!isFile)
        images = SelectImages(connection, request.images);
    else if (const QFileInfo file(QDir(GetApplication()->GetTempDir()), request.fileName); file.isDir())
        images.count = int(QDir(file.filePath()).entryList(QDir::Files).size());
    else if (file.isFile())
        images.count = 1;
    if (images.count == 0)
        throw Exception(QStringLiteral("There is nothing to send to %1.").arg(request.aeTitle));

    TSqlQuery insert(connection,
        "INSERT INTO dicsendjob (description, alias, aetitle, port, host, status, priority, studydate, "
        "created, interval, retries, maxretries, errors, instances, patientname, patientid, studyuid, "
        "seriesuid, instanceuid, protocol, uidkey, lastchecked, mac) "
        "VALUES (:description, '', :aetitle, :port, :host, 'Pending', :priority, :studydate, "
        "CURRENT_TIMESTAMP, :delay, 0, :maxretries, 0, :instances, :name, :patientid, :study, :series, "
        ":instance, :protocol, :uidkey, :lastchecked, :mac) RETURNING id");
    // Without a patient neither value is bound. FindWaitingStudies takes a row with both NULL for
    // a job that names no patient.
    if (const auto& patient = request.images.patient)
        insert.Bind("name", CutText(patient->name, 255)).Bind("patientid", CutText(patient->id, 64));
    insert.Bind("description", CutText(request.description, 255))
        .Bind("aetitle", request.aeTitle)
        .Bind("port", request.port)
        .Bind("host", request.host)
        .Bind("priority", request.priority)
        .Bind("studydate", images.studyDate)
        .Bind("delay", request.delayMinutes)
        .Bind("maxretries", request.retries)
        .Bind("instances", images.count)
        .Bind("study", request.images.studyInstanceUID)
        .Bind("series", request.images.seriesInstanceUID)
        .Bind("instance", isFile ? request.fileName : request.images.sopInstanceUID)
        .Bind("protocol", request.protocol)
        .Bind("uidkey", anonymizerKey)
        .Bind("lastchecked", lastChecked)
        .Bind("mac", GetOwnerTexts().first())
        .ExecFirst();
    // Counted after the insert, so that a failed one announces no job.
    ++NewSendJobs();
    return insert.GetInt(0);
}

int AddToJobs(const IConnection& connection, const TSqlFilter& jobs, const std::vector<int>& images)
{
    QString ids;
    // Each number gets a comma behind it, the last one too, so that the next list can be appended
    // as it is: "12,15," and "20," become "12,15,20,".
    for (const int id : images)
        ids += QString::number(id) + u',';
    // Text appended to NULL would give NULL, hence the COALESCE. The cast to a BLOB leaves room
    // for lists longer than a VARCHAR takes. Only a row with 0 or NULL becomes More: Renamed and
    // Changed have everything sent again, and More would take that back.
    TSqlQuery update(connection,
        QStringLiteral("UPDATE dicsendjob SET addedimages = COALESCE(addedimages, '') || "
                       "CAST(:ids AS BLOB SUB_TYPE TEXT), "
                       "corrected = IIF(COALESCE(corrected, 0) = 0, :more, corrected)")
            + jobs.Where());
    return jobs.BindTo(update.Bind("ids", ids).Bind("more", int(JobNews::More))).Exec();
}

std::vector<TImageKeys> KeysForJobs(const TImageKeys& keys, const IConnection& connection)
{
    // Keys of a study or below are exact already, and so is a patient with an ID; only a name
    // alone has to be split up.
    if (LevelOf(keys) != ImageLevel::Patient || !keys.GetPatientID().trimmed().isEmpty())
        return {keys};
    const TSqlFilter filter = SelectByKeys(keys, ImageLevel::Patient);
    TSqlQuery query(connection,
        QStringLiteral("SELECT DISTINCT stud.tag0020000D") + JoinedTables(ImageLevel::Image)
            + filter.Where());
    filter.BindTo(query).Exec();
    std::vector<TImageKeys> studies;
    while (query.Next())
        studies.push_back({.patient = keys.patient, .studyInstanceUID = query.GetText(0)});
    // Without any study found, the keys stay as they were, so the caller never gets an empty list.
    return studies.empty() ? std::vector{keys} : studies;
}

TSqlFilter SelectForJob(const TImageKeys& keys)
{
    const ImageLevel level = LevelOf(keys);
    TSqlFilter filter = SelectByKeys(keys, level);
    // Of several patients with this name, the row with the lowest number is meant. If rows 4 and 9
    // both match, the job sends the images of row 4, and a namesake added later changes nothing.
    if (level == ImageLevel::Patient && keys.patient && keys.GetPatientID().trimmed().isEmpty()) {
        TSqlFilter sameName(QStringLiteral("first"));
        AddPatient(
            sameName, *keys.patient, QStringLiteral("one.tag00100010"), QStringLiteral("one.tag00100020"));
        filter.AddNested(QStringLiteral("pat.id = (SELECT MIN(one.id) FROM dicpat one WHERE %1)"), sameName);
    }
    return filter;
}

QSet<QString> FindWaitingStudies(const IConnection& connection)
{
    QSet<QString> studies;
    TSqlQuery rules(connection, "SELECT DISTINCT studyuid FROM routing");
    rules.Exec();
    while (rules.Next())
        studies << rules.GetText(0);

    std::vector<TImageKeys> jobs;
    TSqlQuery rows(connection,
        "SELECT patientname, patientid, studyuid, seriesuid, instanceuid FROM dicsendjob "
        "WHERE status IN ('Pending', 'Sending')");
    rows.Exec();
    while (rows.Next()) {
        TImageKeys keys{.studyInstanceUID = rows.GetText(2),
            .seriesInstanceUID = rows.GetText(3),
            .sopInstanceUID = rows.GetText(4)};
        // One of the two is enough to make a patient; the other is then an empty text.
        if (!rows.IsNull(0) || !rows.IsNull(1))
            keys.patient = PatientIdentity{.id = rows.GetText(1), .name = rows.GetText(0)};
        jobs.push_back(keys);
    }
    for (const TImageKeys& keys : jobs) {
        // The study is known without a query. Only jobs for a whole patient have to be looked up
        // through their images.
        if (!keys.studyInstanceUID.isEmpty()) {
            studies << keys.studyInstanceUID;
            continue;
        }
        const TSqlFilter filter = SelectByKeys(keys, LevelOf(keys));
        TSqlQuery found(connection,
            QStringLiteral("SELECT DISTINCT stud.tag0020000D") + JoinedTables(ImageLevel::Image)
                + filter.Where());
        filter.BindTo(found).Exec();
        while (found.Next())
            studies << found.GetText(0);
    }
    return studies;
}

// Made at the first call, which C++ guards against threads that come at the same time. The
// reference lets callers raise the number as well as read it.
std::atomic<int>& NewSendJobs()
{
    static std::atomic<int> count = 0;
    return count;
}

std::atomic<int>& CorrectedSendJobs()
{
    static std::atomic<int> count = 0;
    return count;
}
