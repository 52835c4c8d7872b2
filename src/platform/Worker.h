// A thread with a queue of jobs.
#pragma once

#include "platform/MainThread.h"

#include <QString>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>
#include <vector>

enum class WorkerPriority
{
    Normal,
    Low // gives way to everything the user sees
};

// Names the calling thread for debuggers and sets its priority.
void PrepareWorkerThread(const QString& name, WorkerPriority priority);
// Writes the error of a job to the log of the system; workers go on after it.
void ReportWorkerError(const QString& name);

// Runs its handler on one job after another, in its own thread, until it is stopped or destroyed.
template <class Job> class TWorker
{
public:
    // The handler may look at the stop token during long jobs.
    TWorker(const QString& name, std::function<void(Job&, std::stop_token)> handler,
        WorkerPriority priority = WorkerPriority::Normal)
        : m_handler(std::move(handler))
        , m_thread([this, name, priority](std::stop_token stop) { Run(name, priority, stop); })
    {
    }
    ~TWorker() { Stop(); }

    void Enqueue(Job job)
    {
        {
            const std::lock_guard lock(m_mutex);
            m_jobs.push_back(std::move(job));
        }
        m_wake.notify_one();
    }
    void EnqueueFirst(Job job)
    {
        {
            const std::lock_guard lock(m_mutex);
            m_jobs.push_front(std::move(job));
        }
        m_wake.notify_one();
    }
    // These jobs come before all that wait, in their own order.
    void EnqueueFirst(const std::vector<Job>& jobs)
    {
        {
            const std::lock_guard lock(m_mutex);
            m_jobs.insert(m_jobs.begin(), jobs.begin(), jobs.end());
        }
        m_wake.notify_one();
    }

    template <class Predicate> std::size_t RemoveIf(Predicate predicate)
    {
        const std::lock_guard lock(m_mutex);
        return std::erase_if(m_jobs, predicate);
    }
    void Clear()
    {
        const std::lock_guard lock(m_mutex);
        m_jobs.clear();
    }
    std::size_t Count() const
    {
        const std::lock_guard lock(m_mutex);
        return m_jobs.size();
    }
    // No job waits or runs.
    bool IsIdle() const
    {
        const std::lock_guard lock(m_mutex);
        return m_jobs.empty() && !m_busy;
    }

    // Drops what waits and ends the thread after the running job. The main thread keeps serving that job's
    // calls.
    void Stop()
    {
        if (!m_thread.joinable())
            return;
        Clear();
        m_thread.request_stop();
        if (IsMainThread())
            while (!m_finished) {
                ServeSynchronizedCalls();
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        m_thread.join();
    }

private:
    void Run(const QString& name, WorkerPriority priority, std::stop_token stop)
    {
        PrepareWorkerThread(name, priority);
        while (std::optional<Job> job = Next(stop)) {
            try {
                m_handler(*job, stop);
            } catch (...) {
                ReportWorkerError(name);
            }
            job.reset(); // what it held goes before the worker counts as idle
            const std::lock_guard lock(m_mutex);
            m_busy = false;
        }
        m_finished = true;
    }
    std::optional<Job> Next(const std::stop_token& stop)
    {
        std::unique_lock lock(m_mutex);
        if (!m_wake.wait(lock, stop, [this] { return !m_jobs.empty(); }) || stop.stop_requested())
            return {};
        std::optional<Job> job(std::move(m_jobs.front()));
        m_jobs.pop_front();
        m_busy = true;
        return job;
    }

    std::function<void(Job&, std::stop_token)> m_handler;
    mutable std::mutex m_mutex;
    std::condition_variable_any m_wake;
    std::deque<Job> m_jobs;
    bool m_busy = false;
    std::atomic<bool> m_finished = false;
    std::jthread m_thread; // last: starts when all else is there
};
