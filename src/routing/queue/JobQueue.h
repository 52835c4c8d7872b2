// The send queue of a database: what windows show and change, and what the runner works off. Errors raise
// EDataBaseError or EViewerDB.
#pragma once

#include "database/connection/ViewerDM2.h"
#include "routing/queue/SendJob.h"

// What somebody knows already of the jobs.
struct KnownJobs
{
    std::vector<int> waiting = {}; // ids of those that weren't finished then
    int last = 0;                  // the highest id of all
};

// This workstation's jobs, the newest first; none in a database that can't be written to. Of those that are
// finished, only the ones that aren't known as such. There may be many thousand others.
std::vector<TSendJob> LoadJobs(const QString& database, const KnownJobs& known = {});

// How the descriptions of jobs begin that routing rules have added.
inline const QString kRulesOrigin = QStringLiteral("Autorouting");

// Sends a study of which more images may have come since the last job of that description: only what the node
// doesn't have yet. False when that is nothing, or a job that still waits takes them along.
bool AddRestOfStudy(const TSendJobRequest& request, const IConnection& connection);

// Sends it again, at once. False when it is just being sent, finished or gone.
bool RestartJob(const TSendJob& job);
// Its file goes with it. False when it is just being sent or gone.
bool DeleteJob(const TSendJob& job);

// For the runner.

// Jobs that were being sent when the workstation was killed wait again.
void ReleaseInterruptedJobs(const QString& database);
// Those whose time has come, the next one for each target: first those that haven't failed yet, then the most
// urgent, then the oldest.
std::vector<TSendJob> FindDueJobs(const QString& database);
// Only one taker gets the job, as it is now. Waits for a correction of images that is under way.
std::optional<TSendJob> TakeJob(const TSendJob& job);

// These change a job that was taken. False when its images were corrected since: then it has to begin anew.
bool SaveJobProgress(const TSendJob& job);
bool IsStillTaken(const TSendJob& job); // changes nothing
bool FinishJob(const TSendJob& job);
bool FailJob(const TSendJob& job); // for good, until the user restarts it
// It waits again for so many minutes.
bool PostponeJob(const TSendJob& job, int minutes);

// Gives back a job that was taken: it waits as its row says.
void ReleaseJob(const TSendJob& job);
