#include "routing/queue/JobQueue.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/records/DBPatient.h"
#include "database/store/ImageSelection.h"
#include "database/store/SendJobs.h"
#include "database/store/StoreAccess.h"
#include "routing/OwnRows.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/queue/JobFile.h"
#include "routing/queue/StationProtocol.h"

#include <set>

namespace {

const QString kJobColumns = QStringLiteral(
    "SELECT id, description, aetitle, port, host, priority, status, studydate, created, sended, retries, "
    "maxretries, messagelog, instances, patientname, patientid, studyuid, seriesuid, instanceuid, protocol, "
    "lastsent, unsent, uidkey, corrected, lastchecked, refused FROM ");

TSendJob ReadJob(const TSqlQuery& row, const QString& database)
{
    TSendJob job;
    int column = 0;
    job.database = database;
    job.id = row.GetInt(column++);
    job.description = row.GetText(column++);
    job.aeTitle = row.GetText(column++);
    job.port = row.GetInt(column++);
    job.host = row.GetText(column++);
    ReadText(row.GetText(column++), job.priority);
    ReadText(row.GetText(column++), job.status);
    job.studyDate = row.GetDateTime(column++);
    job.created = row.GetDateTime(column++);
    job.sent = row.GetDateTime(column++);
    job.retries = row.GetInt(column++);
    job.maxRetries = row.GetInt(column++);
    job.message = row.GetText(column++);
    job.instances = row.GetInt(column++);
    const int name = column++;
    const int patientID = column++;
    if (!row.IsNull(name) || !row.IsNull(patientID))
        job.images.patient = PatientIdentity{.id = row.GetText(patientID), .name = row.GetText(name)};
    job.images.studyInstanceUID = row.GetText(column++);
    job.images.seriesInstanceUID = row.GetText(column++);
    const QString instance = row.GetText(column++);
    const bool isFile = !instance.isEmpty() && job.images.studyInstanceUID.isEmpty() && !IsUID(instance);
    (isFile ? job.fileName : job.images.sopInstanceUID) = instance;
    job.protocol = JobProtocol::Unpack(row.GetInt(column++));
    job.lastSent = row.GetInt(column++);
    for (const QString& id : row.GetText(column++).split(u',', Qt::SkipEmptyParts))
        job.unsent.push_back(id.toInt());
    job.uidKey = row.GetText(column++);
    job.isCorrected = row.GetInt(column++) != 0;
    job.lastChecked = row.GetInt(column++);
    job.refused = RefusedImages::Unpack(row.GetText(column++));
    return job;
}

// The source is the table, or a join that begins with few of its rows.
std::vector<TSendJob> ReadJobs(const QString& database, const TSqlFilter& filter, const QString& source)
{
    TSqlQuery query(GetConnection(database), kJobColumns + source);
    filter.BindTo(query).Exec();
    std::vector<TSendJob> jobs;
    while (query.Next())
        jobs.push_back(ReadJob(query, database));
    return jobs;
}

std::vector<TSendJob> ReadJobs(const QString& database, const TSqlFilter& filter)
{
    return ReadJobs(database, filter, QStringLiteral("dicsendjob") + filter.Where());
}

// Changes the row if it still is as the condition says.
bool ChangeJob(const TSendJob& job, const char* change, const char* condition,
    const std::vector<std::pair<const char*, QVariant>>& values = {})
{
    TSqlQuery update(GetConnection(job.database),
        QStringLiteral("%1 WHERE id = :id AND %2").arg(QLatin1String(change), QLatin1String(condition)));
    update.Bind("id", job.id);
    for (const auto& [name, value] : values)
        update.BindValue(QLatin1String(name), value);
    return update.Exec() == 1;
}

constexpr int kUnsentCharacters = 1024;
constexpr int kMessageCharacters = 1024;

// The column holds only so many unsent images. When there are more, everything after the last one in it is
// sent again.
std::vector<std::pair<const char*, QVariant>> ProgressValues(const TSendJob& job)
{
    int lastSent = job.lastSent;
    QString unsent;
    for (const int id : job.unsent) {
        const QString text = QString::number(id);
        if (unsent.size() + 1 + text.size() > kUnsentCharacters) {
            lastSent = id - 1;
            break;
        }
        unsent += (unsent.isEmpty() ? QString() : QStringLiteral(",")) + text;
    }
    return {{"lastsent", lastSent}, {"unsent", unsent}, {"refused", job.refused.Pack()},
        {"uidkey", job.uidKey}, {"message", CutText(job.message, kMessageCharacters)},
        {"retries", job.retries}};
}

// The key of anonymous images would tell whose they are. Jobs of rules and of the worklist keep it for a day,
// as further images of the study may come.
void ForgetOldKeys(const IConnection& connection)
{
    TSqlQuery(connection,
        "UPDATE dicsendjob SET uidkey = '' WHERE status = 'Finished' AND uidkey <> '' AND sended < "
        "DATEADD(-1 DAY TO LOCALTIMESTAMP)")
        .Exec();
}

// What never leaves anonymously, as videos and reports, is no reason for another job.
void SkipNeverAnonymous(TSqlFilter& filter)
{
    for (const char* kind : kNeverAnonymous)
        filter.Add(
            QStringLiteral("COALESCE(inst.tag00080016, '') NOT STARTING WITH %1"), QString::fromLatin1(kind));
    filter.Add(QStringLiteral("COALESCE(inst.tag00020010, '') NOT STARTING WITH %1"),
        QString::fromLatin1(kVideoSyntaxes));
}

bool HasImagesAfter(int id, const TImageKeys& keys, bool isAnonymous, const IConnection& connection)
{
    TSqlFilter filter = SelectByKeys(keys, LevelOf(keys));
    filter.Add(QStringLiteral("inst.id > %1"), id);
    if (isAnonymous)
        SkipNeverAnonymous(filter);
    TSqlQuery query(connection,
        QStringLiteral("SELECT FIRST 1 inst.id") + JoinedTables(ImageLevel::Image) + filter.Where());
    return filter.BindTo(query).ExecFirst();
}

constexpr const char* kIsPending = "status = 'Pending'";
constexpr const char* kIsSending = "status = 'Sending' AND COALESCE(corrected, 0) = 0";

}

std::vector<TSendJob> LoadJobs(const QString& database, const KnownJobs& known)
{
    if (IsReadOnly(GetConnection(database)))
        return {};
    TSqlFilter filter;
    AddOwnRows(filter, database);
    // A job that was added in a long transaction comes to light after others with higher ids.
    constexpr int kLateJobs = 100;
    if (known.last > 0) // an index finds these ranges, but no "<>"
        filter.Add(QStringLiteral("(status < 'Finished' OR status > 'Finished' OR id > %1)"),
            known.last - kLateJobs);
    std::vector<TSendJob> jobs = ReadJobs(database, filter);
    std::set<int> gone(known.waiting.begin(), known.waiting.end());
    for (const TSendJob& job : jobs)
        gone.erase(job.id);
    for (const int id : gone) { // these jobs were finished meanwhile, or deleted
        TSqlFilter one;
        one.Add(QStringLiteral("id = %1"), id);
        std::ranges::move(ReadJobs(database, one), std::back_inserter(jobs));
    }
    std::ranges::sort(jobs, std::greater(), &TSendJob::id);
    return jobs;
}

bool AddRestOfStudy(const TSendJobRequest& request, const IConnection& connection)
{
    TSqlFilter filter;
    AddPatient(filter, request.images.patient.value_or(PatientIdentity()), QStringLiteral("patientname"),
        QStringLiteral("patientid"));
    filter.Add(QStringLiteral("studyuid = %1"), request.images.studyInstanceUID);
    filter.Add(QStringLiteral("description = %1"), CutText(request.description, 255));
    filter.Add(QStringLiteral("aetitle = %1"), request.aeTitle);
    filter.Add(QStringLiteral("host = %1"), request.host);
    filter.Add(QStringLiteral("port = %1"), request.port);
    filter.Add(QStringLiteral("protocol = %1"), request.protocol);
    AddOwnRows(filter, connection->GetDatabaseName()); // another workstation may be switched off
    // Old keys are looked for once an hour, as that reads all jobs which were ever sent.
    static std::atomic<std::chrono::steady_clock::time_point> nextLook;
    if (const auto now = std::chrono::steady_clock::now(); now >= nextLook.load()) {
        nextLook = now + std::chrono::hours(1);
        ForgetOldKeys(connection);
    }
    // A job waits, too, when its row lies in the future since the clock was put back.
    TSqlQuery last(connection,
        QStringLiteral(
            "SELECT FIRST 1 lastsent, unsent, "
            "IIF(status = 'Finished' AND sended < DATEADD(-1 DAY TO LOCALTIMESTAMP), '', uidkey), corrected, "
            "IIF(status IN ('Pending', 'Sending') AND (retries > 0 OR created > LOCALTIMESTAMP "
            "OR DATEADD(COALESCE(interval, 0) MINUTE TO created) "
            "<= DATEADD(CAST(:delay AS INTEGER) MINUTE TO LOCALTIMESTAMP)), 1, 0), status FROM dicsendjob")
            + filter.Where() + QStringLiteral(" ORDER BY id DESC"));
    // A time of the day is told in whole minutes from now, so that one may be lost.
    const int delay = request.delayMinutes + 1;
    const bool hasLast = filter.BindTo(last.Bind("delay", delay)).ExecFirst();
    if (hasLast && last.GetInt(4) != 0)
        return false;
    const bool isAnonymous = JobProtocol::Unpack(request.protocol).anonymize;
    if (hasLast && last.GetText(5) == QLatin1String("Finished")
        && !HasImagesAfter(last.GetInt(0), request.images, isAnonymous, connection))
        return false;
    const int id = AddSendJobRow(request, connection);
    // Without the former key the patient gets another name, under which the node has nothing yet.
    if (hasLast && (!isAnonymous || !last.GetText(2).isEmpty()))
        TSqlQuery(connection,
            "UPDATE dicsendjob SET lastsent = :lastsent, unsent = :unsent, uidkey = :uidkey, "
            "corrected = :corrected WHERE id = :id")
            .Bind("lastsent", last.GetInt(0))
            .Bind("unsent", last.GetText(1))
            .Bind("uidkey", last.GetText(2))
            .Bind("corrected", last.GetInt(3))
            .Bind("id", id)
            .Exec();
    return true;
}

bool RestartJob(const TSendJob& job)
{
    // Images that were too large for a mail may have a compression now. What else was chosen stays.
    JobProtocol protocol = job.protocol;
    if (protocol.isEmail && (job.status == JobStatus::Failed || job.retries > 0))
        protocol.compression = CompressionNow(job).value_or(protocol.compression);
    const bool isRestarted = ChangeJob(job,
        "UPDATE dicsendjob SET status = 'Pending', messagelog = 'Restarted...', interval = 0, retries = 0, "
        "refused = '', protocol = :protocol",
        "status IN ('Pending', 'Failed')", {{"protocol", protocol.Pack()}});
    ++NewSendJobs();
    return isRestarted;
}

bool DeleteJob(const TSendJob& job)
{
    if (!ChangeJob(job, "DELETE FROM dicsendjob", "status <> 'Sending'"))
        return false;
    RemoveJobFile(job);
    return true;
}

void ReleaseInterruptedJobs(const QString& database)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("status = 'Sending'"));
    AddOwnRows(filter, database);
    TSqlQuery update(GetConnection(database),
        QStringLiteral("UPDATE dicsendjob SET status = 'Pending', interval = 0") + filter.Where());
    filter.BindTo(update).Exec();
    ForgetOldKeys(GetConnection(database));
}

// Jobs wait for their interval, unless their row lies in the future since the clock was put back.
std::vector<TSendJob> FindDueJobs(const QString& database)
{
    TSqlFilter filter;
    filter.Add(QString::fromLatin1(kIsPending));
    filter.Add(QStringLiteral(
        "(DATEADD(COALESCE(interval, 0) MINUTE TO COALESCE(lastretried, created)) <= LOCALTIMESTAMP "
        "OR COALESCE(lastretried, created) > LOCALTIMESTAMP)"));
    AddOwnRows(filter, database);
    // The inner query finds the ids, the join their rows. An inner join would make the engine read all jobs.
    return ReadJobs(database, filter,
        QStringLiteral(
            "(SELECT id AS due, ROW_NUMBER() OVER (PARTITION BY "
            "IIF(BIN_AND(COALESCE(protocol, 0), 1) = 1, '', LOWER(host) || ':' || port) ORDER BY "
            "IIF(retries > 0, 1, 0), CASE priority WHEN 'HIGH' THEN 0 WHEN 'LOW' THEN 2 ELSE 1 END, "
            "created, id) AS place FROM dicsendjob")
            + filter.Where() + QStringLiteral(") LEFT JOIN dicsendjob ON id = due WHERE place = 1"));
}

std::optional<TSendJob> TakeJob(const TSendJob& job)
{
    const TStoreAccess access(job.database);
    TSqlFilter filter;
    filter.Add(QStringLiteral("id = %1"), job.id);
    filter.Add(QString::fromLatin1(kIsPending));
    std::vector<TSendJob> jobs = ReadJobs(job.database, filter);
    if (jobs.empty())
        return {};
    TSendJob& taken = jobs[0];
    if (taken.isCorrected && !taken.fileName.isEmpty()) {
        try {
            CorrectJobFile(taken);
        } catch (const Exception& error) {
            ChangeJob(job, "UPDATE dicsendjob SET status = 'Failed', messagelog = :message", kIsPending,
                {{"message", CutText(error.Message(), kMessageCharacters)}});
            return {};
        }
    }
    if (!taken.refused.ids.empty() && taken.refused.station != SettingsNow(taken))
        taken.refused = {};
    // An anonymous patient's name follows from the key and the real name. With the former key the node would
    // have the same images under two patients.
    if (taken.isCorrected && !taken.uidKey.isEmpty())
        taken.uidKey = NextAnonymizerKey(taken.uidKey);
    const bool isTaken = ChangeJob(job,
        "UPDATE dicsendjob SET status = 'Sending', lastretried = LOCALTIMESTAMP, messagelog = '', "
        "corrected = 0, uidkey = :uidkey",
        kIsPending, {{"uidkey", taken.uidKey}});
    return isTaken ? std::optional(taken) : std::nullopt;
}

bool SaveJobProgress(const TSendJob& job)
{
    return ChangeJob(job,
        "UPDATE dicsendjob SET lastsent = :lastsent, unsent = :unsent, refused = :refused, uidkey = :uidkey, "
        "messagelog = :message, retries = :retries",
        kIsSending, ProgressValues(job));
}

bool IsStillTaken(const TSendJob& job)
{
    TSqlQuery query(GetConnection(job.database),
        QStringLiteral("SELECT id FROM dicsendjob WHERE id = :id AND ") + QLatin1String(kIsSending));
    return query.Bind("id", job.id).ExecFirst();
}

// The row keeps what was sent: documents may have stayed here, and the next job of a rule begins behind it.
bool FinishJob(const TSendJob& job)
{
    auto values = ProgressValues(job);
    values.emplace_back("rules", kRulesOrigin);
    values.emplace_back("worklist", kWorklistOrigin);
    const bool isFinished = ChangeJob(job,
        "UPDATE dicsendjob SET status = 'Finished', sended = LOCALTIMESTAMP, lastsent = :lastsent, "
        "unsent = :unsent, refused = :refused, "
        "uidkey = IIF(description STARTING WITH :rules OR description STARTING WITH :worklist, "
        "CAST(:uidkey AS VARCHAR(64)), ''), "
        "messagelog = :message, retries = :retries",
        kIsSending, values);
    if (isFinished)
        RemoveJobFile(job);
    return isFinished;
}

bool FailJob(const TSendJob& job)
{
    return ChangeJob(job,
        "UPDATE dicsendjob SET status = 'Failed', errors = COALESCE(errors, 0) + 1, lastsent = :lastsent, "
        "unsent = :unsent, refused = :refused, uidkey = :uidkey, messagelog = :message, retries = :retries",
        kIsSending, ProgressValues(job));
}

bool PostponeJob(const TSendJob& job, int minutes)
{
    auto values = ProgressValues(job);
    values.emplace_back("minutes", minutes);
    return ChangeJob(job,
        "UPDATE dicsendjob SET status = 'Pending', interval = :minutes, lastretried = LOCALTIMESTAMP, "
        "lastsent = :lastsent, unsent = :unsent, refused = :refused, uidkey = :uidkey, "
        "messagelog = :message, retries = :retries",
        kIsSending, values);
}

void ReleaseJob(const TSendJob& job)
{
    const TStoreAccess access(job.database); // it waits for a correction, which changes the row too
    ChangeJob(
        job, "UPDATE dicsendjob SET status = 'Pending', interval = 0, messagelog = ''", "status = 'Sending'");
}
