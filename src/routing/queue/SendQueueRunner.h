#pragma once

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

    TSendQueueRunner();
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
        QString fault;           // that keeps it from being read; the log has it once
        std::chrono::steady_clock::time_point nextLook;
    };
    std::optional<TSendJob> FindNextJob(const QString& database, Queue& queue);

    std::map<QString, Queue> m_queues; // by their databases
    std::list<Sending> m_sending;
    std::jthread m_thread;
};

// Whether somebody works off the queue: this program, or one of its own.
bool IsDicomServiceRunning();
