// The send queue of a database: what windows show and change, and what the runner works off. Errors raise
// EDataBaseError or EViewerDB.
#pragma once

#include "database/connection/ViewerDM2.h"
#include "routing/queue/SendJob.h"

#include <chrono>
#include <limits>

// What a list of jobs shows already.
struct KnownJobs
{
    std::vector<int> waiting = {}; // ids of the jobs that weren't finished
    int last = 0;                  // the highest id in the list
};

// This workstation's jobs, the newest first; none of a database that can't be written to. Finished jobs that
// are known as such are left out, apart from the last hundred, as there may be many thousand.
std::vector<TSendJob> LoadJobs(const QString& database, const KnownJobs& known = {});

// How the descriptions of jobs begin that routing rules have added.
inline const QString kRulesOrigin = QStringLiteral("Autorouting");
// How those begin that send a study to where its worklist entry came from.
inline const QString kWorklistOrigin = QStringLiteral("Worklist SCU Routing");

// Adds a job for a study of which more images may have come since the last job of that description. It sends
// only what the node doesn't have yet. False when there is no such image, or when a job that still waits
// takes them along.
bool AddRestOfStudy(const TSendJobRequest& request, const IConnection& connection);

// Has the job sent again, at once. False when it is just being sent, finished or gone.
bool RestartJob(const TSendJob& job);
// Deletes the job with its file. False when it is just being sent or gone.
bool DeleteJob(const TSendJob& job);

// The functions below are for the runner.

// Jobs that were being sent when the workstation was killed wait again.
void ReleaseInterruptedJobs(const QString& database);
// The next job for each target, of those whose time has come. Jobs that haven't failed yet go first, then
// the most urgent, then the oldest.
std::vector<TSendJob> FindDueJobs(const QString& database);
// Marks the job as being sent, and answers it as it is now; nothing when somebody else was quicker. Waits
// for the end of a correction of images.
std::optional<TSendJob> TakeJob(const TSendJob& job);

// Both functions answer false when the images of the job were corrected since it was taken, so that it has to
// begin anew, or when it was taken again.
bool SaveJobProgress(const TSendJob& job);
bool IsStillTaken(const TSendJob& job); // only asks, and changes nothing

// The functions below answer false, too, when other images have come to the job: it has to be taken again.
bool HasAllImages(const TSendJob& job); // only asks, and changes nothing
bool FinishJob(const TSendJob& job);
bool FailJob(const TSendJob& job); // it isn't tried again until the user restarts it
// The job is tried again after so many minutes.
bool PostponeJob(const TSendJob& job, int minutes);

// Since the user has sent it, by the clock of the database.
std::chrono::milliseconds AgeOf(const TSendJob& job);
// Jobs that send this study, also those of other workstations.
std::vector<TSendJob> FindJobsOfStudy(const QString& database, const QString& studyInstanceUID);
// As its row is now; nothing when that is gone.
std::optional<TSendJob> ReadJobAgain(const TSendJob& job);
// The last sent image of a job that sends nothing but its unsent ones, whatever comes.
constexpr int kOnlyUnsent = std::numeric_limits<int>::max() - 1;
// Has a finished job sent again for these images alone. The ids are sorted. False when it was corrected since
// it was read.
bool SendOnly(const TSendJob& finished, const std::vector<int>& images);

// Gives back a job that was taken, unless it was taken again: it is due at once, and goes on where it was
// unless it has to begin anew.
void ReleaseJob(const TSendJob& job);
