#include "routing/queue/JobQueue.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/records/DBPatient.h"
#include "database/store/ImageSelection.h"
#include "database/store/SendJobs.h"
#include "database/store/StoreAccess.h"
#include "frame/services/ServiceAccessors.h"
#include "routing/OwnRows.h"
#include "routing/anonymous/Anonymizer.h"
#include "routing/queue/JobFile.h"
#include "routing/queue/StationProtocol.h"

#include <QDir>
#include <QUuid>

#include <set>

namespace {

const QString kJobColumns = QStringLiteral(
    "SELECT id, description, aetitle, port, host, priority, status, studydate, created, sended, retries, "
    "maxretries, messagelog, instances, patientname, patientid, studyuid, seriesuid, instanceuid, protocol, "
    "lastsent, unsent, uidkey, corrected, lastchecked, refused, unsentrest, addedimages, taking FROM ");

std::vector<int> ReadNumbers(const QString& text)
{
    std::vector<int> numbers;
    for (const QString& number : text.split(u',', Qt::SkipEmptyParts))
        numbers.push_back(number.toInt());
    return numbers;
}

// The rest begins where the column of unsent images was full: it has the further ones, and then the last sent
// one. Former versions change the last sent image without it: then it no longer counts.
void ReadRest(const QString& text, TSendJob& job)
{
    const std::vector<int> rest = ReadNumbers(text);
    if (rest.empty() || rest.front() != job.lastSent + 1)
        return;
    job.unsent.insert(job.unsent.end(), rest.begin(), rest.end() - 1);
    job.lastSent = rest.back();
}

// Has the job send these images although they are older than the last sent one.
void AddImages(const std::vector<int>& ids, TSendJob& job)
{
    std::set<int> unsent(job.unsent.begin(), job.unsent.end());
    for (const int id : ids) {
        job.refused.ids.erase(id); // the node refused the image as it was before
        if (id <= job.lastSent)
            unsent.insert(id);
    }
    job.unsent.assign(unsent.begin(), unsent.end());
}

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
    job.unsent = ReadNumbers(row.GetText(column++));
    job.uidKey = row.GetText(column++);
    job.news = static_cast<JobNews>(row.GetInt(column++));
    job.lastChecked = row.GetInt(column++);
    job.refused = RefusedImages::Unpack(row.GetText(column++));
    ReadRest(row.GetText(column++), job);
    if (const std::vector<int> added = ReadNumbers(row.GetText(column++)); !added.empty())
        AddImages(added, job);
    job.taking = row.GetText(column++);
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

std::optional<TSendJob> ReadJob(int id, const IConnection& connection)
{
    TSqlQuery query(connection, kJobColumns + QStringLiteral("dicsendjob WHERE id = :id"));
    if (!query.Bind("id", id).ExecFirst())
        return {};
    return ReadJob(query, connection->GetDatabaseName());
}

std::vector<TSendJob> ReadJobs(const QString& database, const TSqlFilter& filter)
{
    return ReadJobs(database, filter, QStringLiteral("dicsendjob") + filter.Where());
}

using JobValues = std::vector<std::pair<const char*, QVariant>>;

// Changes the row if it still is as the condition says.
bool ChangeJob(
    const TSendJob& job, const QString& change, const char* condition, const JobValues& values = {})
{
    TSqlQuery update(GetConnection(job.database),
        QStringLiteral("%1 WHERE id = :id AND %2").arg(change, QLatin1String(condition)));
    update.Bind("id", job.id);
    for (const auto& [name, value] : values)
        update.BindValue(QLatin1String(name), value);
    return update.Exec() == 1;
}

// The condition is one of those of a job that was taken.
bool IsStill(const TSendJob& job, const char* condition)
{
    TSqlQuery query(GetConnection(job.database),
        QStringLiteral("SELECT id FROM dicsendjob WHERE id = :id AND ") + QLatin1String(condition));
    return query.Bind("id", job.id).Bind("taking", job.taking).ExecFirst();
}

constexpr int kUnsentCharacters = 1024;
constexpr int kMessageCharacters = 1024;

// What of its images the node has. Whatever has no room in the column of unsent images goes to the rest.
JobValues SentValues(const TSendJob& job)
{
    int lastSent = job.lastSent;
    QString unsent;
    QString rest;
    for (const int id : job.unsent) {
        const QString text = QString::number(id) + u',';
        if (rest.isEmpty() && unsent.size() + text.size() > kUnsentCharacters)
            lastSent = id - 1;
        (lastSent < id ? rest : unsent) += text;
    }
    if (!rest.isEmpty())
        rest += QString::number(job.lastSent);
    return {{"lastsent", lastSent}, {"unsent", unsent}, {"unsentrest", rest}, {"refused", job.refused.Pack()},
        {"uidkey", job.uidKey}};
}

JobValues EndValues(const TSendJob& job)
{
    return {{"message", CutText(job.message, kMessageCharacters)}, {"retries", job.retries},
        {"taking", job.taking}};
}

// Writes what the job has sent, and more.
bool WriteJob(const TSendJob& job, const char* change, const char* condition, const JobValues& values = {})
{
    JobValues all = SentValues(job);
    all.insert(all.end(), values.begin(), values.end());
    return ChangeJob(job,
        QStringLiteral("UPDATE dicsendjob SET lastsent = :lastsent, unsent = :unsent, unsentrest = "
                       ":unsentrest, refused = :refused, uidkey = :uidkey, ")
            + QLatin1String(change),
        condition, all);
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
    TSqlFilter filter = SelectForJob(keys);
    filter.Add(QStringLiteral("inst.id > %1"), id);
    if (isAnonymous)
        SkipNeverAnonymous(filter);
    TSqlQuery query(connection,
        QStringLiteral("SELECT FIRST 1 inst.id") + JoinedTables(ImageLevel::Image) + filter.Where());
    return filter.BindTo(query).ExecFirst();
}

// Makes sure that a job which is being sent looks for images again before it ends. False when it isn't sent
// any more.
bool WillLookAgain(const TSendJob& job, const IConnection& connection)
{
    TSqlFilter running;
    running.Add(QStringLiteral("id = %1"), job.id);
    running.Add(QStringLiteral("status = 'Sending'"));
    return AddToJobs(connection, running, {}) == 1;
}

// Two users of a machine may have a data folder each: who has the pictures of a job sends it. After a day
// without them, anybody tells that they are gone.
void AddPresentPictures(TSqlFilter& filter)
{
    const QStringList files =
        QDir(GetApplication()->GetTempDir()).entryList({kJobFilePattern}, QDir::Files | QDir::Dirs);
    filter.Add(
        QStringLiteral("(COALESCE(instanceuid, '') NOT STARTING WITH 'FN_DICOMSend' "
                       "OR COALESCE(lastretried, created) < DATEADD(-1 DAY TO LOCALTIMESTAMP) "
                       "OR POSITION('|' || instanceuid || '|' IN CAST(%1 AS BLOB SUB_TYPE TEXT)) > 0)"),
        u'|' + files.join(u'|') + u'|');
}

constexpr const char* kIsPending = "status = 'Pending'";
// The user may have restarted a job that was held back while its former sender still lives: the row is the
// new one's.
constexpr const char* kIsTaken = "status = 'Sending' AND taking = :taking";
// A job that was taken goes on as long as its images are the same, and ends when no others have come. The
// numbers are those of JobNews.
constexpr const char* kMayGoOn =
    "status = 'Sending' AND taking = :taking AND COALESCE(corrected, 0) IN (0, 2)";
constexpr const char* kMayEnd = "status = 'Sending' AND taking = :taking AND COALESCE(corrected, 0) = 0";

// Jobs for the rest of a study that was arriving know only what had come until the program ended. They look
// for the rest themselves then; some images may go twice.
void LookForRest(const QString& database)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("lastsent = %1"), kOnlyUnsent);
    filter.Add(QStringLiteral("status <> 'Finished'"));
    AddOwnRows(filter, database);
    for (const TSendJob& job : ReadJobs(database, filter))
        if (!job.unsent.empty())
            TSqlQuery(GetConnection(database),
                "UPDATE dicsendjob SET lastsent = :before, unsent = '', unsentrest = NULL WHERE id = :id")
                .Bind("before", std::ranges::min(job.unsent) - 1)
                .Bind("id", job.id)
                .Exec();
}

}

std::vector<TSendJob> LoadJobs(const QString& database, const KnownJobs& known)
{
    if (IsReadOnly(GetConnection(database)))
        return {};
    TSqlFilter filter;
    AddOwnRows(filter, database);
    // A job that was added in a long transaction comes to light after others with higher ids.
    constexpr int kLateJobs = 100;
    if (known.last > 0) // ranges, as no index helps with "<>"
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
    AddOwnRows(filter, connection->GetDatabaseName()); // another workstation's job may wait for long
    // Old keys are looked for once an hour, as that reads all jobs which were ever sent.
    static std::atomic<std::chrono::steady_clock::time_point> nextLook;
    if (const auto now = std::chrono::steady_clock::now(); now >= nextLook.load()) {
        nextLook = now + std::chrono::hours(1);
        ForgetOldKeys(connection);
    }
    // A job waits, too, when its row lies in the future since the clock was put back.
    TSqlQuery last(connection,
        QStringLiteral("SELECT FIRST 1 id, "
                       "IIF(status = 'Finished' AND sended < DATEADD(-1 DAY TO LOCALTIMESTAMP), '', uidkey), "
                       "IIF(status IN ('Pending', 'Sending') AND (retries > 0 OR created > LOCALTIMESTAMP "
                       "OR DATEADD(COALESCE(interval, 0) MINUTE TO created) "
                       "<= DATEADD(CAST(:delay AS INTEGER) MINUTE TO LOCALTIMESTAMP)), 1, 0) FROM dicsendjob")
            + filter.Where() + QStringLiteral(" ORDER BY id DESC"));
    // A time of the day is told in whole minutes from now, so that one may be lost.
    const int delay = request.delayMinutes + 1;
    const bool hasLast = filter.BindTo(last.Bind("delay", delay)).ExecFirst();
    const bool isAnonymous = JobProtocol::Unpack(request.protocol).anonymize;
    if (hasLast) {
        const std::optional<TSendJob> job = ReadJob(last.GetInt(0), connection);
        const bool isWaiting = last.GetInt(2) != 0;
        if (job && isWaiting && (job->status == JobStatus::Pending || WillLookAgain(*job, connection)))
            return false;
        if (!job || isWaiting)
            return AddRestOfStudy(request, connection); // the job has just ended
        if (job->status == JobStatus::Finished
            && !HasImagesAfter(job->lastSent, request.images, isAnonymous, connection))
            return false;
    }
    // The new job is seen together with what its station has already.
    std::optional<TSqlTransaction> transaction;
    if (connection->GetTransaction() == 0)
        transaction.emplace(connection);
    const int id = AddSendJobRow(request, connection);
    // Without the former key the patient gets another name, under which the node has nothing yet.
    if (hasLast && (!isAnonymous || !last.GetText(1).isEmpty()))
        TSqlQuery(connection,
            "MERGE INTO dicsendjob job USING (SELECT * FROM dicsendjob WHERE id = :last) former ON job.id = "
            ":id WHEN MATCHED THEN UPDATE SET lastsent = former.lastsent, unsent = former.unsent, "
            "unsentrest = former.unsentrest, addedimages = former.addedimages, refused = former.refused, "
            "uidkey = former.uidkey, corrected = former.corrected")
            .Bind("last", last.GetInt(0))
            .Bind("id", id)
            .Exec();
    if (transaction)
        transaction->Commit();
    return true;
}

bool RestartJob(const TSendJob& job)
{
    // Images that were too large for a mail may have a compression now. What else was chosen stays.
    JobProtocol protocol = job.protocol;
    if (protocol.isEmail && (job.status == JobStatus::Failed || job.retries > 0))
        protocol.compression = CompressionNow(job).value_or(protocol.compression);
    const bool isRestarted = ChangeJob(job,
        QStringLiteral("UPDATE dicsendjob SET status = 'Pending', messagelog = 'Restarted...', interval = 0, "
                       "retries = 0, refused = '', protocol = :protocol"),
        "status IN ('Pending', 'Failed')", {{"protocol", protocol.Pack()}});
    ++NewSendJobs();
    return isRestarted;
}

bool DeleteJob(const TSendJob& job)
{
    if (!ChangeJob(job, QStringLiteral("DELETE FROM dicsendjob"), "status <> 'Sending'"))
        return false;
    RemoveJobFile(job);
    return true;
}

void ReleaseInterruptedJobs(const QString& database)
{
    LookForRest(database);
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
    if (!IsOwnFile(database))
        AddPresentPictures(filter);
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
    const bool isCorrected = taken.news == JobNews::Renamed || taken.news == JobNews::Changed;
    if (isCorrected && !taken.fileName.isEmpty()) {
        try {
            CorrectJobFile(taken);
        } catch (const std::exception& error) {
            ChangeJob(job, QStringLiteral("UPDATE dicsendjob SET status = 'Failed', messagelog = :message"),
                kIsPending, {{"message", CutText(QString::fromUtf8(error.what()), kMessageCharacters)}});
            return {};
        }
    }
    if (isCorrected || (!taken.refused.ids.empty() && taken.refused.station != SettingsNow(taken)))
        taken.refused = {};
    // An anonymous patient's name follows from the key and the real name. With the former key the node would
    // have the same images under two patients.
    if (taken.news == JobNews::Renamed && !taken.uidKey.isEmpty())
        taken.uidKey = NextAnonymizerKey(taken.uidKey);
    taken.taking = QUuid::createUuid().toString(QUuid::Id128);
    const bool isTaken = WriteJob(taken,
        "status = 'Sending', taking = :taking, lastretried = LOCALTIMESTAMP, messagelog = '', corrected = 0, "
        "addedimages = NULL",
        kIsPending, {{"taking", taken.taking}});
    return isTaken ? std::optional(taken) : std::nullopt;
}

bool SaveJobProgress(const TSendJob& job)
{
    return WriteJob(job, "messagelog = :message, retries = :retries", kMayGoOn, EndValues(job));
}

bool IsStillTaken(const TSendJob& job)
{
    return IsStill(job, kMayGoOn);
}

bool HasAllImages(const TSendJob& job)
{
    return IsStill(job, kMayEnd);
}

// The row keeps what was sent: documents may have stayed here, and the next job of a rule begins behind it.
bool FinishJob(const TSendJob& job)
{
    TSendJob finished = job;
    if (!job.description.startsWith(kRulesOrigin) && !job.description.startsWith(kWorklistOrigin))
        finished.uidKey.clear();
    JobValues values = EndValues(job);
    values.emplace_back("instances", job.instances);
    const bool isFinished = WriteJob(finished,
        "status = 'Finished', sended = LOCALTIMESTAMP, messagelog = :message, retries = :retries, instances = "
        ":instances",
        kMayEnd, values);
    if (isFinished)
        RemoveJobFile(job);
    return isFinished;
}

bool FailJob(const TSendJob& job)
{
    return WriteJob(job,
        "status = 'Failed', errors = COALESCE(errors, 0) + 1, messagelog = :message, retries = :retries",
        kMayEnd, EndValues(job));
}

bool PostponeJob(const TSendJob& job, int minutes)
{
    JobValues values = EndValues(job);
    values.emplace_back("minutes", minutes);
    return WriteJob(job,
        "status = 'Pending', interval = :minutes, lastretried = LOCALTIMESTAMP, messagelog = :message, "
        "retries = :retries",
        kMayEnd, values);
}

std::chrono::milliseconds AgeOf(const TSendJob& job)
{
    TSqlQuery query(GetConnection(job.database),
        "SELECT DATEDIFF(MILLISECOND FROM created TO LOCALTIMESTAMP) FROM dicsendjob WHERE id = :id");
    query.Bind("id", job.id).ExecFirst();
    return std::chrono::milliseconds(query.GetInt64(0));
}

std::vector<TSendJob> FindJobsOfStudy(const QString& database, const QString& studyInstanceUID)
{
    TSqlFilter filter;
    filter.Add(QStringLiteral("studyuid = %1"), studyInstanceUID);
    return ReadJobs(database, filter);
}

std::optional<TSendJob> ReadJobAgain(const TSendJob& job)
{
    return ReadJob(job.id, GetConnection(job.database));
}

bool SendOnly(const TSendJob& finished, const std::vector<int>& images)
{
    TSendJob job = finished;
    job.lastSent = kOnlyUnsent;
    job.unsent = images;
    return WriteJob(job, "status = 'Pending', interval = 0, retries = 0",
        "status = 'Finished' AND COALESCE(corrected, 0) = :news", {{"news", int(finished.news)}});
}

void ReleaseJob(const TSendJob& job)
{
    SaveJobProgress(job);                    // changes nothing if the job has to begin anew
    const TStoreAccess access(job.database); // waits while a correction changes the row
    ChangeJob(job, QStringLiteral("UPDATE dicsendjob SET status = 'Pending', interval = 0, messagelog = ''"),
        kIsTaken, {{"taking", job.taking}});
}
