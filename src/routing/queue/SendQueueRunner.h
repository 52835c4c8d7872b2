#pragma once

#include "routing/Databases.h"
#include "routing/queue/SendJob.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>
#include <set>
#include <thread>

class QLockFile;

// Works off the send queues of this workstation, as long as no other program does. A node that hangs or has
// gone holds up only what goes there.
class TSendQueueRunner
{
public:
    static constexpr int kMostTargets = 4;
    static constexpr int kMostJobs = 4; // to the same target, and nobody else may wait

    // The queues of databases that aren't in use are looked at after each pause.
    explicit TSendQueueRunner(std::chrono::milliseconds otherPause = std::chrono::seconds(30));
    ~TSendQueueRunner();
    TSendQueueRunner(const TSendQueueRunner&) = delete;
    TSendQueueRunner& operator=(const TSendQueueRunner&) = delete;

    void Start();
    // Jobs that are being sent wait again, and go on at the next start behind the last confirmed image.
    void Stop();

private:
    struct Sending
    {
        JobTarget target;
        std::atomic<bool> isDone = false;
        bool isTargetLost = false; // known when it is done
        std::jthread thread;
    };

    void Run(std::stop_token stop);
    void EndDoneJobs();
    void StartDueJobs();
    void Begin(const TSendJob& job);
    // Ends when a job does, or the time.
    void WaitForEnd(const std::stop_token& stop, std::chrono::milliseconds time);

    struct Queue
    {
        bool isReleased = false; // interrupted jobs wait again
        bool isClosed = false;   // it can't be read or written to
        bool hasDueJobs = false; // that couldn't begin yet
        QString fault;           // that keeps it from being read; the log has it once
        QDateTime settled;       // nothing is to be sent as long as the file was last written then
        std::chrono::steady_clock::time_point lastLook = std::chrono::steady_clock::now();
    };
    Queue& QueueOf(const QString& database);
    bool IsToLookAt(const ServedDatabase& database, const Queue& queue) const;
    std::vector<TSendJob> FindDueJobs();
    std::vector<TSendJob> FindDueJobs(const ServedDatabase& database, Queue& queue);
    std::optional<TSendJob> ChooseJob(const std::vector<TSendJob>& due) const;

    const std::chrono::milliseconds m_otherPause;
    int m_newJobs = -1;                // that were counted
    bool m_hasNews = true;             // jobs have come or ended since the last look
    std::map<QString, Queue> m_queues; // by their databases
    std::list<Sending> m_sending;
    std::set<JobTarget> m_lostTargets; // by the last job that went there
    std::mutex m_endMutex;
    std::condition_variable_any m_end;
    bool m_hasEnded = false; // a job
    std::jthread m_thread;
};

// Whether somebody works off the queue: this program, or one of its own.
bool IsDicomServiceRunning();
