/*
 * Keeps the archive jobs in the database, one row per disc, and the link from images to their job.
 * StoreJob gives a new job its number, label, folder and id; UpdateJob then records its progress,
 * while MoveOn takes its images from one state to the next. Release and ResetJob cut the link, so
 * that images belong to no job again. Functions that take a connection leave the commit to their
 * caller, so job and images can change in one transaction.
 */
#include "database/archive/ArchiveJob.h"

#include "database/archive/ArchiveErrors.h"
#include "database/connection/FixedConnectionPool.h"
#include "database/store/StoreAccess.h"
#include "frame/config/ConfigLists.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "frame/link/DiscLabel.h"
#include "interfaces/ImageNames.h"
#include "platform/NetworkAdapter.h"

namespace {

QString FlagText(bool isSet)
{
    return isSet ? QStringLiteral("T") : QStringLiteral("F");
}

// One above the highest number stored, so gaps stay open: after 3 and 7 comes 8.
int NextMediumNumber(const IConnection& connection)
{
    TSqlQuery query(connection, "SELECT MAX(medianumber) FROM archivejob");
    return query.ExecFirst() ? query.GetInt(0) + 1 : 1;
}

// Discs of all databases and workstations may stand on one shelf, or lie in one folder.
QString LabelOf(int number, const ImageDatabase& database)
{
    const QString job =
        QStringLiteral("%1-%2").arg(number, 4, 10, QLatin1Char('0')).arg(DiscLabelDate(QDate::currentDate()));
    // What is left for the name after the job part and one hyphen. Number 12 begins the job part
    // with 0012; a database with a path name puts that in front, any other has the host name at
    // the end.
    const qsizetype room = kLongestDiscLabel - 1 - job.size();
    const QString name = PathNameOfDatabase(database.pictures);
    if (name.isEmpty())
        return job + u'-' + DiscLabelPart(QSysInfo::machineHostName(), room);
    return DiscLabelPart(name, room) + u'-' + job;
}

// Relies on the column order id, label, status, params, destination. The destination column
// overrides the folder given in the params.
ArchiveJob ReadJob(const TSqlQuery& row)
{
    ArchiveJob job{.id = row.GetInt(0),
        .label = row.GetText(1),
        .status = static_cast<ArchiveJobStatus>(row.GetInt(2)),
        .settings = ArchiveJobSettings::FromText(row.GetText(3))};
    job.settings.archiveDir = row.GetText(4);
    return job;
}

}

// Reads what ToText writes. Unknown keys are skipped and missing ones keep their defaults, so
// texts with fewer or more entries can still be read. A number that can't be parsed becomes 0, and
// a flag is off only for "0".
ArchiveJobSettings ArchiveJobSettings::FromText(const QString& text)
{
    ArchiveJobSettings settings;
    for (const QString& item : SplitDelimitedText(text, u',')) {
        const QString key = item.section(u'=', 0, 0);
        // Takes everything after the first equals sign, so a folder such as /a=b/ stays whole.
        const QString value = item.section(u'=', 1);
        if (key == QLatin1String("Automatic"))
            settings.automatic = value != QLatin1String("0");
        else if (key == QLatin1String("UseCompression"))
            settings.useCompression = value != QLatin1String("0");
        else if (key == QLatin1String("ArchiveDir"))
            settings.archiveDir = value;
        else if (key == QLatin1String("MediaSizeInMB"))
            settings.mediaSizeInMB = value.toInt();
        else if (key == QLatin1String("UncompressedSize"))
            settings.uncompressedSize = value.toLongLong();
        else if (key == QLatin1String("CompressedSize"))
            settings.compressedSize = value.toLongLong();
        else if (key == QLatin1String("MinContentAge"))
            settings.minContentAge = value.toInt();
    }
    return settings;
}

QString ArchiveJobSettings::ToText() const
{
    // The values go into a single call of arg, which replaces all places in one pass; in a chain
    // of calls, a %1 within the folder name would be taken for a place. The flags become 1 or 0,
    // as FromText expects.
    return QStringLiteral("Automatic=%1, UseCompression=%2, \"ArchiveDir=%3\", MediaSizeInMB=%4, "
                          "UncompressedSize=%5, CompressedSize=%6, MinContentAge=%7")
        .arg(QString::number(automatic), QString::number(useCompression), archiveDir,
            QString::number(mediaSizeInMB), QString::number(uncompressedSize),
            QString::number(compressedSize), QString::number(minContentAge));
}

// Only a forecast: the number isn't reserved, and StoreJob works it out again, so another job
// stored in between changes the label.
QString GetNextMediumLabel(const ImageDatabase& database)
{
    return LabelOf(NextMediumNumber(GetConnection(database.file)), database);
}

void StoreJob(ArchiveJob& job, const ImageDatabase& database, const QString& archiveMainDir)
{
    ChangeImages(database.file, [&](const IConnection& connection, TSqlTransaction& transaction) {
        // The number is read over the connection of the transaction that inserts it, and not taken
        // from an earlier GetNextMediumLabel.
        const int number = NextMediumNumber(connection);
        job.label = LabelOf(number, database);
        // Has to be set before the insert, since ToText writes the folder into the params too. The
        // main folder must end with a slash, as the label is appended directly.
        job.settings.archiveDir = archiveMainDir + job.label + u'/';
        TSqlQuery insert(connection,
            "INSERT INTO archivejob (insertdate, identifier, mac, automatic, suspended, params, destination, "
            "medianumber, medialabel, status) VALUES (CURRENT_TIMESTAMP, :identifier, :mac, :automatic, "
            ":suspended, :params, :destination, :number, :label, :status) RETURNING id");
        insert.Bind("identifier", "OldestStudiesArchiveJob")
            .Bind("mac", GetOwnerTexts().first())
            .Bind("automatic", FlagText(job.settings.automatic))
            .Bind("suspended", FlagText(false))
            .Bind("params", job.settings.ToText())
            .Bind("destination", job.settings.archiveDir)
            .Bind("number", number)
            .Bind("label", job.label)
            .Bind("status", static_cast<int>(job.status));
        // The insert returns the new id as a row, hence ExecFirst and not Exec.
        if (!insert.ExecFirst())
            throw EArchiveException(QStringLiteral("Failed to insert ArchiveJob into archivejob table."));
        job.id = insert.GetInt(0);
        transaction.Commit();
    });
}

void UpdateJob(const ArchiveJob& job, const IConnection& connection)
{
    TSqlQuery update(connection,
        "UPDATE archivejob SET status = :status, params = :params, completedat = :completed WHERE id = :id");
    const bool isCompleted = job.status == ArchiveJobStatus::Completed;
    // Label, number and destination stay as StoreJob wrote them. Any status but Completed stores
    // an empty completion time.
    update.Bind("status", static_cast<int>(job.status))
        .Bind("params", job.settings.ToText())
        .Bind("completed", isCompleted ? QDateTime::currentDateTime() : QDateTime())
        .Bind("id", job.id);
    // Exactly one row has to change; a job whose row is gone, or one with the id -1, raises the
    // exception.
    if (update.Exec() != 1)
        throw EArchiveException(QStringLiteral("Failed to store new status to DB."));
}

std::optional<ArchiveJob> FindUnfinishedJob(const QString& databaseFile)
{
    // The owner text is the one StoreJob wrote, so a workstation finds only its own jobs. Of
    // several, the one with the lowest medium number comes first.
    TSqlQuery query(GetConnection(databaseFile),
        "SELECT FIRST 1 id, medialabel, status, params, destination FROM archivejob "
        "WHERE automatic = 'T' AND status < :completed AND mac = :mac ORDER BY medianumber");
    query.Bind("completed", static_cast<int>(ArchiveJobStatus::Completed))
        .Bind("mac", GetOwnerTexts().first());
    return query.ExecFirst() ? std::optional(ReadJob(query)) : std::nullopt;
}

QStringList FindFinishedLabels(const QString& databaseFile)
{
    TSqlQuery query(GetConnection(databaseFile),
        "SELECT medialabel FROM archivejob WHERE status >= :completed AND mac = :mac");
    query.Bind("completed", static_cast<int>(ArchiveJobStatus::Completed))
        .Bind("mac", GetOwnerTexts().first())
        .Exec();
    QStringList labels;
    while (query.Next())
        labels << query.GetText(0);
    return labels;
}

// Gives only the images of the job that are in this one state; those that MoveOn has taken further
// are no longer among them.
std::vector<OldImage> FindJobImages(const QString& databaseFile, const ArchiveJob& job, ImageState state)
{
    // Outer joins have the engine begin with the images of the job, and not with all series.
    TSqlQuery query(GetConnection(databaseFile),
        "SELECT inst.id, ser.seriesfilename, inst.fileext, inst.tag00080018, stud.tag0020000D "
        "FROM dicinstance inst LEFT JOIN dicseries ser ON ser.id = inst.dicserid "
        "LEFT JOIN dicstud stud ON stud.id = inst.dicstudid "
        "WHERE inst.archivejobid = :job AND inst.archivestatus = :state");
    query.Bind("job", job.id).Bind("state", static_cast<int>(state)).Exec();
    std::vector<OldImage> images;
    while (query.Next())
        images.push_back({query.GetInt(0), InstanceFileName(query.GetText(1), query.GetInt(2)),
            query.GetText(3), query.GetText(4)});
    std::ranges::sort(images, {}, &OldImage::name);
    return images;
}

// Images in other states are left alone, so a repeated call finds nothing more to move. The result
// is the number of images moved.
int MoveOn(const ArchiveJob& job, ImageState from, ImageState to, const IConnection& connection)
{
    return TSqlQuery(connection,
        "UPDATE dicinstance SET archivestatus = :target WHERE archivejobid = :job AND archivestatus = "
        ":source")
        .Bind("target", static_cast<int>(to))
        .Bind("job", job.id)
        .Bind("source", static_cast<int>(from))
        .Exec();
}

void Release(const ArchiveJob& job, const std::vector<int>& images, const IConnection& connection)
{
    // The job in the condition protects images that no longer belong to it: their ids are passed
    // over without an error. One query is bound anew for each image.
    TSqlQuery release(connection,
        "UPDATE dicinstance SET archivestatus = 0, archivejobid = NULL WHERE id = :id AND archivejobid = "
        ":job");
    for (const int image : images)
        release.Bind("id", image).Bind("job", job.id).Exec();
}

int ResetJob(ArchiveJob& job, const QString& databaseFile)
{
    // Checked before anything is written, so the images of a completed job keep their link to the
    // disc.
    if (job.status >= ArchiveJobStatus::Completed)
        throw EArchiveException(QStringLiteral("Cannot reset Job with Status >= JOBSTATUS_COMPLETED"));
    int images = 0;
    ChangeImages(databaseFile, [&](const IConnection& connection, TSqlTransaction& transaction) {
        images = TSqlQuery(connection,
            "UPDATE dicinstance SET archivestatus = 0, archivejobid = NULL WHERE archivejobid = :job")
                     .Bind("job", job.id)
                     .Exec();
        // A copy goes to the database, and the caller's job changes only after the commit. If the
        // transaction fails, the job still has the status that its row has.
        ArchiveJob reset = job;
        reset.status = ArchiveJobStatus::Reset;
        UpdateJob(reset, connection);
        transaction.Commit();
    });
    job.status = ArchiveJobStatus::Reset;
    return images;
}
