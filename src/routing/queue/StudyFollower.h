#pragma once

#include "routing/queue/SendJob.h"

#include <QSet>

#include <chrono>
#include <map>
#include <mutex>

// The user may send a study that still arrives: then the rest of it follows. This is what other nodes bring,
// one image soon after the other, and neither what is made here nor what the study or its patient gets later.
// Nothing follows by mail or anonymously, as the user has only agreed to the pictures that were there, nor
// after the program has ended. Jobs of rules and of the worklist have others for the rest.
class TStudyFollower
{
public:
    using Clock = std::chrono::steady_clock;

    // Another node has brought a new image. From any thread.
    void ImageArrived(const TUIDSet& image, Clock::time_point when = Clock::now());

    // The functions below are for the runner's thread. A job is told before it is taken.
    void JobBegins(const TSendJob& job);
    // Has finished jobs of the database sent again for what has come since, or all that they have sent if its
    // patient got another name.
    void SendRest(const QString& database, Clock::duration pause);
    void ForgetJobs() { m_jobs.clear(); }

private:
    struct Arrival
    {
        Clock::time_point when;
        QString sopInstanceUID;
    };
    struct Followed
    {
        TSendJob job;
        QSet<QString> studies = {}; // studies that were still arriving when the user sent them
        QSet<QString> arrived = {}; // images of these studies
        QSet<QString> sent = {};    // images that the job has sent, or is about to send
        Clock::time_point begin = Clock::time_point::min(); // what had come before isn't looked at
        bool isArriving = true;
        Clock::time_point lastLook = Clock::now();
    };

    QSet<QString> FindArriving(Clock::time_point when);
    bool IsFollowed(const TSendJob& job) const;
    void FollowOthers(const QString& database);
    // False when the studies are complete.
    bool NoteArrived(Followed& followed);
    // False when there is nothing to send.
    static bool SendRest(Followed& followed, const TSendJob& finished);

    std::mutex m_mutex;
    std::map<QString, std::vector<Arrival>> m_arrivals; // by study, the last one at the end
    std::vector<Followed> m_jobs;
};
