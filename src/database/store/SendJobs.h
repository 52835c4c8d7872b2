#pragma once

#include "database/connection/SqlFilter.h"
#include "database/connection/ViewerDM2.h"
#include "interfaces/DataBase.h"

#include <QSet>

#include <atomic>

// Adds the job to the queue in the database of the connection, where its images are too. Images that are made
// anonymous stay together over all jobs with the same key. When the user accepted letters in their pictures,
// he did so for images up to the last checked row. Answers the id of the job's row.
int AddSendJobRow(const TSendJobRequest& request, const IConnection& connection,
    const QString& anonymizerKey = {}, int lastChecked = 0);

// What has happened to the images of a job since it was taken: the column "corrected" of its row. Former
// versions take every number but 0 for 1.
enum class JobNews
{
    None = 0,
    Renamed = 1, // the images have another patient now: all are sent again
    More = 2,    // images were added; those that were sent aren't sent again
    Changed = 3  // all are sent again, with the patient that they had
};

// Has the jobs send these images too, or once more; those that are being sent also look for further ones
// before they end. Whatever else they have sent stays so. Answers how many jobs there are.
int AddToJobs(const IConnection& connection, const TSqlFilter& jobs, const std::vector<int>& images);

// How jobs name the images. They know no date of birth: for a patient without an ID, whose name others may
// have, these are his studies.
std::vector<TImageKeys> KeysForJobs(const TImageKeys& keys, const IConnection& connection);
// The images of a job. When it was added for a patient without an ID, nobody else had his name: who has got
// it since isn't meant.
TSqlFilter SelectForJob(const TImageKeys& keys);

// Study Instance UIDs of which images wait to be sent, or for a routing rule: they need their files.
QSet<QString> FindWaitingStudies(const IConnection& connection);

// Counts the jobs that this program has added or restarted: who works off the queue needn't ask the database
// all the time.
std::atomic<int>& NewSendJobs();
// Counts how often corrections by this program have changed what jobs send: asking the database before each
// image would take longer than sending it.
std::atomic<int>& CorrectedSendJobs();
