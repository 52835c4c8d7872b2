#pragma once

#include "routing/Databases.h"
#include "routing/queue/StudyFollower.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>
#include <set>
#include <thread>

// Works off the send queues of this workstation, as long as no other program does. A node that hangs or has
// gone holds up only what goes there.
class TSendQueueRunner
{
public:
    static constexpr int kMostTargets = 4;
    static constexpr int kMostJobs = 4; // a target that has a job gets another only while fewer run in all

    // The pause is that between two looks at the queue of a database that isn't in use.
    explicit TSendQueueRunner(std::chrono::milliseconds otherPause = std::chrono::seconds(30));
    ~TSendQueueRunner();
    TSendQueueRunner(const TSendQueueRunner&) = delete;
    TSendQueueRunner& operator=(const TSendQueueRunner&) = delete;

    void Start();
    // Jobs that are being sent wait again, and go on at the next start behind the last confirmed image.
    void Stop();

    // Another node has brought a new image. From any thread.
    void ImageArrived(const TUIDSet& image) { m_follower.ImageArrived(image); }

private:
    struct Sending
    {
        JobTarget target;
        std::atomic<bool> isDone = false;
        bool isTargetLost = false; // known when the job is done
        std::jthread thread;
    };

    void Run(std::stop_token stop);
    void EndDoneJobs();
    void StartDueJobs();
    void Begin(const TSendJob& job);
    // Waits until a job has ended, but no longer than this time.
    void WaitForEnd(const std::stop_token& stop, std::chrono::milliseconds time);

    struct Queue
    {
        bool isReleased = false; // jobs that were interrupted by a kill wait again
        bool isClosed = false;   // the database can't be read or written to
        bool hasDueJobs = false; // jobs were due at the last look, and may still be
        QString fault;           // why the database can't be read; the log has it once
        QDateTime settled;       // when the file was written last, with nothing left to send
        std::chrono::steady_clock::time_point lastLook = std::chrono::steady_clock::now();
    };
    Queue& QueueOf(const QString& database);
    bool IsToLookAt(const ServedDatabase& database, const Queue& queue) const;
    std::vector<TSendJob> FindDueJobs();
    std::vector<TSendJob> FindDueJobs(const ServedDatabase& database, Queue& queue);
    std::optional<TSendJob> ChooseJob(const std::vector<TSendJob>& due) const;

    const std::chrono::milliseconds m_otherPause;
    int m_newJobs = -1;                // NewSendJobs at the last look
    bool m_hasNews = true;             // jobs have come or ended since the last look
    std::map<QString, Queue> m_queues; // by their databases
    std::list<Sending> m_sending;
    TStudyFollower m_follower;
    std::set<JobTarget> m_lostTargets; // targets that their last job didn't reach
    std::mutex m_endMutex;
    std::condition_variable_any m_end;
    bool m_hasEnded = false; // some job, since the last wait
    std::jthread m_thread;
};

// Whether a program works off the queue: this one, or a separate one.
bool IsDicomServiceRunning();
