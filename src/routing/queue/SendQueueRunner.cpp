#include "routing/queue/SendQueueRunner.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "foundation/services/Log.h"
#include "platform/DataFolder.h"
#include "platform/ProgramLock.h"
#include "platform/Worker.h"
#include "routing/Databases.h"
#include "routing/Pause.h"
#include "routing/queue/JobQueue.h"
#include "routing/queue/JobSender.h"

#include <QLockFile>

namespace {

using namespace std::chrono_literals;

const QString kSource = QStringLiteral("Send queue");

constexpr std::chrono::milliseconds kLookPause = 500ms;
constexpr std::chrono::seconds kFaultPause = 30s;

// Held by whoever works off the queue.
QString QueueLockFile()
{
    return DataPath(QStringLiteral("{20CE77EE-D99F-4971-B2F5-642628A3B87B}.lock"));
}

}

TSendQueueRunner::TSendQueueRunner() = default;

TSendQueueRunner::~TSendQueueRunner()
{
    Stop();
}

void TSendQueueRunner::Start()
{
    if (!m_thread.joinable())
        m_thread = std::jthread([this](std::stop_token stop) { Run(std::move(stop)); });
}

void TSendQueueRunner::Stop()
{
    if (!m_thread.joinable())
        return;
    m_thread.request_stop();
    m_thread.join();
}

void TSendQueueRunner::Run(std::stop_token stop)
{
    PrepareWorkerThread(QStringLiteral("SendQueue"), WorkerPriority::Low);
    QLockFile lock(QueueLockFile());
    for (; !stop.stop_requested(); Pause(stop, kLookPause)) {
        if (!lock.isLocked() && !TryProgramLock(lock))
            continue;
        std::erase_if(m_sending, [](const Sending& job) { return job.isDone.load(); });
        StartDueJobs();
    }
    for (Sending& job : m_sending)
        job.thread.request_stop();
    m_sending.clear();
    m_queues.clear();
}

void TSendQueueRunner::StartDueJobs()
{
    while (m_sending.size() < kMostJobs) {
        const std::optional<TSendJob> job = FindNextJob();
        if (!job)
            return;
        try {
            if (const auto taken = TakeJob(*job))
                Begin(*taken);
        } catch (const Exception& error) {
            return LogError(kSource, error.Message());
        }
    }
}

std::optional<TSendJob> TSendQueueRunner::FindNextJob()
{
    std::optional<TSendJob> next;
    for (const QString& database : ServedDatabases()) {
        std::optional<TSendJob> job = FindNextJob(database, m_queues[database]);
        if (job
            && (!next || job->priority > next->priority
                || (job->priority == next->priority && job->created < next->created)))
            next = std::move(job);
    }
    return next;
}

// A server that is away keeps whoever asks it waiting: the other queue goes on meanwhile.
std::optional<TSendJob> TSendQueueRunner::FindNextJob(const QString& database, Queue& queue)
{
    if (std::chrono::steady_clock::now() < queue.nextLook)
        return {};
    try {
        if (!queue.isReleased) {
            if (IsReadOnly(GetConnection(database))) {
                queue.nextLook = std::chrono::steady_clock::now() + kFaultPause;
                return {};
            }
            ReleaseInterruptedJobs(database);
            queue.isReleased = true;
        }
        std::optional<TSendJob> job = FindDueJob(database);
        queue.fault.clear();
        return job;
    } catch (const Exception& error) {
        queue.nextLook = std::chrono::steady_clock::now() + kFaultPause;
        if (std::exchange(queue.fault, error.Message()) != error.Message())
            LogError(kSource, error.Message());
        return {};
    }
}

void TSendQueueRunner::Begin(const TSendJob& job)
{
    Sending& sending = m_sending.emplace_back();
    sending.thread = std::jthread([&sending, job](std::stop_token stop) {
        PrepareWorkerThread(QStringLiteral("Send"), WorkerPriority::Low);
        try {
            TJobSender(job).Run(std::move(stop));
        } catch (...) {
            ReportWorkerError(QStringLiteral("Send"));
        }
        sending.isDone = true;
    });
}

bool IsDicomServiceRunning()
{
    QLockFile lock(QueueLockFile());
    return !TryProgramLock(lock);
}
