/*
 * Sends a study to the nodes that rows of the table worklistscu name for it. RouteStudy loads the
 * matching rows and hands them one by one to Queue, all over the same connection. Queue adds a
 * send job and marks the row as processed in one transaction; the mark decides at the next call
 * whether the whole study or only the rest is queued.
 */
#include "routing/worklist/WorklistRouting.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "database/store/SendJobs.h"
#include "foundation/services/Log.h"
#include "routing/queue/JobQueue.h"
#include "routing/queue/StationProtocol.h"

namespace {

void Log(const QString& text)
{
    LogMessage({}, QStringLiteral("SCU ROUTING"), text, LogLevel::Information);
}

// The user may close a study once more after an additional view. False when there is nothing to send.
bool Queue(const IConnection& connection, TWorklistSCURoutingJob& job, const TImageKeys& study)
{
    const TSendJobRequest request{.images = study,
        .priority = QStringLiteral("HIGH"),
        .description = BuildJobDescription(QStringLiteral("AETitle: ") + job.forwardToAE, kWorklistOrigin),
        .aeTitle = job.forwardToAE,
        .host = job.host,
        .port = job.port,
        .protocol = ProtocolAt(job.forwardToAE, job.host, job.port).Pack(),
        .retries = 3};
    // The row stays as it is, so no transaction is needed. False makes RouteStudy leave out its
    // log line.
    if (job.isProcessed)
        return AddRestOfStudy(request, connection);
    TSqlTransaction transaction(connection); // both or neither: else the study would be queued again
    AddSendJobRow(request, connection);
    // Set in memory before the row is saved. After an exception only the row counts, since the
    // next call loads it anew.
    job.isProcessed = true;
    SaveWorklistJob(connection, job);
    transaction.Commit();
    return true;
}

}

int RouteStudy(const QString& patientName, const QString& patientID, const QString& studyInstanceUID)
{
    const TImageKeys study{
        .patient = PatientIdentity{.id = patientID.trimmed(), .name = patientName.trimmed()},
        .studyInstanceUID = studyInstanceUID.trimmed()};
    const IConnection connection = GetConnection();
    std::vector<TWorklistSCURoutingJob> jobs =
        LoadWorklistJobs(connection, patientName, patientID, studyInstanceUID);
    Log(QStringLiteral("%1 Items found in WorklistSCU - table.").arg(jobs.size()));
    for (TWorklistSCURoutingJob& job : jobs) {
        if (!Queue(connection, job, study))
            continue;
        Log(QStringLiteral("DicomSendJob added. Patient=%1 ID=%2 StudInstanceUID=%3")
                .arg(study.GetPatientName(), study.GetPatientID(), study.studyInstanceUID));
    }
    return int(jobs.size());
}

std::vector<TWorklistSCURoutingJob> LoadWorklistJobs(const IConnection& connection,
    const QString& patientName, const QString& patientID, const QString& studyInstanceUID)
{
    // Name and ID are compared without regard to case, so both sides are put in upper case; the
    // UID of the study must match exactly.
    TSqlQuery query(connection,
        "SELECT id, insertdate, patientname, patientid, studyinstanceuid, forwardtoae, host, port, processed "
        "FROM worklistscu WHERE UPPER(patientname) = :name AND UPPER(patientid) = :patientid "
        "AND studyinstanceuid = :study ORDER BY id");
    query.Bind("name", DbUpper(patientName.trimmed()))
        .Bind("patientid", DbUpper(patientID.trimmed()))
        .Bind("study", studyInstanceUID.trimmed())
        .Exec();
    std::vector<TWorklistSCURoutingJob> jobs;
    // The fields are filled by position, so the columns of the SELECT must keep the order of the
    // members of TWorklistSCURoutingJob. Any text but "T" means not processed.
    while (query.Next())
        jobs.push_back(
            {query.GetInt(0), query.GetDateTime(1), query.GetText(2), query.GetText(3), query.GetText(4),
                query.GetText(5), query.GetText(6), query.GetInt(7), query.GetText(8) == QLatin1String("T")});
    return jobs;
}

void SaveWorklistJob(const IConnection& connection, const TWorklistSCURoutingJob& job)
{
    // The date of insertion isn't written, so changes to it in the job are lost.
    TSqlQuery update(connection,
        "UPDATE worklistscu SET patientname = :name, patientid = :patientid, studyinstanceuid = :study, "
        "forwardtoae = :title, host = :host, port = :port, processed = :processed WHERE id = :id");
    update.Bind("name", job.patientName)
        .Bind("patientid", job.patientID)
        .Bind("study", job.studyInstanceUID)
        .Bind("title", job.forwardToAE)
        .Bind("host", job.host)
        .Bind("port", job.port)
        .Bind("processed", job.isProcessed ? "T" : "F")
        .Bind("id", job.id);
    // A count of 0 means that the row is gone. The exception then also keeps Queue from committing
    // its send job.
    if (update.Exec() != 1)
        throw Exception(QStringLiteral("Failed to update new WorklistSCURoutingJob."));
}
