/*
 * Remembers which images came lately and queues finished jobs again for those that their first run
 * missed. ImageArrived fills m_arrivals under the mutex, while m_jobs has no lock and belongs to
 * the runner's thread. JobBegins and FollowOthers take up a job if one of its studies was arriving
 * at the time of the order. SendRest then looks at each one from time to time, and drops it when
 * its studies are quiet and nothing is left to send.
 */
#include "routing/queue/StudyFollower.h"

#include "database/store/FoundImages.h"
#include "routing/OwnRows.h"
#include "routing/queue/JobQueue.h"

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::minutes kLongestPause = 2min;       // between two images of a study that arrives
constexpr std::chrono::minutes kLongestBeforeOrder = 1min; // between the last image and the user's order

bool MayFollow(const TSendJob& job)
{
    const bool isOfUser =
        !job.description.startsWith(kRulesOrigin) && !job.description.startsWith(kWorklistOrigin);
    return isOfUser && job.fileName.isEmpty() && job.images.sopInstanceUID.isEmpty() && !job.protocol.isEmail
        && !job.protocol.anonymize;
}

}

void TStudyFollower::ImageArrived(const TUIDSet& image, Clock::time_point when)
{
    const std::lock_guard lock(m_mutex);
    // A study that was quiet for too long loses its list before the new image is added, so a late
    // image starts a new arrival: after images at 0:00 and 2:30 only the second is known. No list
    // is ever empty here, so back() is valid.
    std::erase_if(
        m_arrivals, [&](const auto& study) { return when - study.second.back().when > kLongestPause; });
    m_arrivals[image.studyInstanceUID].push_back({when, image.sopInstanceUID});
}

QSet<QString> TStudyFollower::FindArriving(Clock::time_point when)
{
    const std::lock_guard lock(m_mutex);
    QSet<QString> studies;
    for (const auto& [study, images] : m_arrivals)
        if (std::ranges::any_of(images, [&](const Arrival& image) {
                // All images are tried, as the asked time may lie in the past and later ones must
                // not count. An image of 10:00:00 counts for an order at 10:00:59, but not for one
                // at 10:01:00.
                return image.when <= when && when - image.when < kLongestBeforeOrder;
            }))
            studies << study;
    return studies;
}

bool TStudyFollower::IsFollowed(const TSendJob& job) const
{
    return std::ranges::any_of(m_jobs,
        [&](const Followed& other) { return other.job.id == job.id && other.job.database == job.database; });
}

void TStudyFollower::JobBegins(const TSendJob& job)
{
    if (!MayFollow(job) || IsFollowed(job))
        return;
    const std::chrono::milliseconds age = AgeOf(job);
    // The age is taken from the steady clock, so that the time of the order can be compared with
    // the arrivals.
    const QSet<QString> arriving = FindArriving(Clock::now() - age);
    if (arriving.isEmpty())
        return;
    Followed followed{.job = job};
    // What is stored now counts as sent, since the job is about to send it.
    for (const FoundImage& image : FindImages(SelectForJob(job.images), FindDatabase(job.database))) {
        followed.sent << image.record.sopInstanceUID;
        if (arriving.contains(image.record.studyInstanceUID))
            followed.studies << image.record.studyInstanceUID;
    }
    if (!followed.studies.isEmpty())
        m_jobs.push_back(std::move(followed));
}

bool TStudyFollower::NoteArrived(Followed& followed)
{
    const std::lock_guard lock(m_mutex);
    bool isArriving = false;
    for (const QString& study : std::as_const(followed.studies)) {
        const auto found = m_arrivals.find(study);
        // A quiet study adds nothing more, but what earlier looks collected from it stays in the
        // set.
        if (found == m_arrivals.end() || Clock::now() - found->second.back().when > kLongestPause)
            continue;
        isArriving = true;
        for (const Arrival& image : found->second)
            if (image.when > followed.begin)
                followed.arrived << image.sopInstanceUID;
    }
    return isArriving;
}

// Only the workstation that receives a study knows that it arrives: it sees to the jobs of the others, too,
// when they have ended. Of its own jobs it was told before that.
void TStudyFollower::FollowOthers(const QString& database)
{
    if (IsOwnFile(database))
        return;
    // The answer is a copy, so the mutex is free during the database queries.
    for (const QString& study : FindArriving(Clock::now()))
        for (const TSendJob& job : FindJobsOfStudy(database, study)) {
            if (job.status != JobStatus::Finished || !MayFollow(job) || IsFollowed(job))
                continue;
            const Clock::time_point ordered = Clock::now() - AgeOf(job);
            if (!FindArriving(ordered).contains(study))
                continue;
            Followed& followed = m_jobs.emplace_back(Followed{.job = job, .studies = {study}});
            // In this case lastSent is no image id and can't tell what was sent, so only arrivals
            // after the order count.
            if (job.lastSent == kOnlyUnsent) // somebody else receives a part of the study, too
                followed.begin = ordered;
        }
}

// Not for each image: those that come in the meantime go together.
void TStudyFollower::SendRest(const QString& database, Clock::duration pause)
{
    FollowOthers(database);
    std::erase_if(m_jobs, [&](Followed& followed) {
        if (followed.job.database != database || Clock::now() - followed.lastLook < pause)
            return false;
        followed.lastLook = Clock::now();
        // Once false, this stays false: a study that starts to arrive again isn't followed any
        // further.
        followed.isArriving = followed.isArriving && NoteArrived(followed);
        const std::optional<TSendJob> job = ReadJobAgain(followed.job);
        // A deleted job is forgotten; one that still waits or runs is kept for the next look.
        if (!job || job->status != JobStatus::Finished)
            return !job;
        return !SendRest(followed, *job) && !followed.isArriving;
    });
}

bool TStudyFollower::SendRest(Followed& followed, const TSendJob& finished)
{
    const bool isRenamed = finished.news == JobNews::Renamed;
    // Spares the database query when nothing new has come.
    if (!isRenamed && followed.sent.contains(followed.arrived))
        return false;
    std::vector<int> rest;
    QSet<QString> uids;
    for (const FoundImage& image :
        FindImages(SelectForJob(finished.images), FindDatabase(followed.job.database))) {
        const QString& uid = image.record.sopInstanceUID;
        const int id = image.record.instanceDBID;
        // With lastSent = 40, image 38 counts as sent and image 41 doesn't.
        if (id <= finished.lastSent && finished.lastSent != kOnlyUnsent)
            followed.sent << uid; // it came while the job was being sent
        // An image that was sent goes again only after a renaming; one that wasn't goes only if it
        // was seen arriving.
        if (followed.sent.contains(uid) ? isRenamed : followed.arrived.contains(uid)) {
            rest.push_back(id);
            uids << uid;
        }
    }
    if (rest.empty())
        return false;
    std::ranges::sort(rest);
    // Noted only on success. The result is true either way, so the job stays in the list and a
    // failed attempt is repeated at a later look.
    if (SendOnly(finished, rest))
        followed.sent += uids;
    return true;
}
