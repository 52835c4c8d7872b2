#pragma once

#include "routing/Databases.h"
#include "routing/queue/SendJob.h"

#include <atomic>
#include <chrono>
#include <list>
#include <map>
#include <thread>

class QLockFile;

// Works off the send queues of this workstation, four jobs at a time, as long as no other program does.
class TSendQueueRunner
{
public:
    static constexpr int kMostJobs = 4;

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
        std::atomic<bool> isDone = false;
        std::jthread thread;
    };

    void Run(std::stop_token stop);
    void StartDueJobs();
    std::optional<TSendJob> FindNextJob();
    void Begin(const TSendJob& job);

    struct Queue
    {
        bool isReleased = false; // interrupted jobs wait again
        bool isClosed = false;   // it can't be read or written to
        QString fault;           // that keeps it from being read; the log has it once
        QDateTime settled;       // nothing is to be sent as long as the file was last written then
        std::chrono::steady_clock::time_point lastLook = std::chrono::steady_clock::now(); // without a job
    };
    Queue& QueueOf(const QString& database);
    bool IsToLookAt(const ServedDatabase& database, const Queue& queue) const;
    std::optional<TSendJob> FindNextJob(const ServedDatabase& database, Queue& queue);

    const std::chrono::milliseconds m_otherPause;
    int m_newJobs = -1;                // that were counted
    bool m_hasNewJobs = true;          // since there was nothing to do
    std::map<QString, Queue> m_queues; // by their databases
    std::list<Sending> m_sending;
    std::jthread m_thread;
};

// Whether somebody works off the queue: this program, or one of its own.
bool IsDicomServiceRunning();
