#include "routing/queue/SendQueueRunner.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/store/SendJobs.h"
#include "foundation/services/Log.h"
#include "frame/config/folders/DatabaseName.h"
#include "platform/DataFolder.h"
#include "platform/ProgramLock.h"
#include "platform/Worker.h"
#include "routing/Pause.h"
#include "routing/queue/JobFile.h"
#include "routing/queue/JobQueue.h"
#include "routing/queue/JobSender.h"

#include <QFileInfo>
#include <QLockFile>

namespace {

using namespace std::chrono_literals;

const QString kSource = QStringLiteral("Send queue");

constexpr std::chrono::milliseconds kLookPause = 500ms;
constexpr std::chrono::seconds kIdlePause = 5s; // each look makes the database write to the disk
constexpr std::chrono::seconds kFaultPause = 30s;
constexpr std::chrono::seconds kLongFaultPause = 10min; // of databases that aren't in use

// Held by whoever works off the queue.
QString QueueLockFile()
{
    return DataPath(QStringLiteral("{20CE77EE-D99F-4971-B2F5-642628A3B87B}.lock"));
}

void TidyUp()
{
    try {
        RemoveLostJobFiles();
    } catch (const Exception&) { // the next start tries again
    }
}

// Not on a server.
bool IsFile(const ServedDatabase& database)
{
    return ParseDatabaseName(database.file).IsEmbedded();
}

QDateTime LastWritten(const ServedDatabase& database)
{
    return QFileInfo(ParseDatabaseName(database.file).path).lastModified();
}

bool HasWaitingJobs(const QString& database)
{
    return std::ranges::any_of(LoadJobs(database, QDateTime::currentDateTime()), [](const TSendJob& job) {
        return job.status == JobStatus::Pending || job.status == JobStatus::Sending;
    });
}

}

TSendQueueRunner::TSendQueueRunner(std::chrono::milliseconds otherPause)
    : m_otherPause(otherPause)
{
}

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
    bool isTidy = false;
    for (; !stop.stop_requested(); Pause(stop, kLookPause)) {
        if (!lock.isLocked() && !TryProgramLock(lock))
            continue;
        std::erase_if(m_sending, [](const Sending& job) { return job.isDone.load(); });
        const int newJobs = NewSendJobs();
        m_hasNewJobs |= std::exchange(m_newJobs, newJobs) != newJobs;
        StartDueJobs();
        if (!std::exchange(isTidy, true))
            TidyUp();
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
        m_hasNewJobs = job.has_value();
        if (!job)
            return;
        try {
            if (const auto taken = TakeJob(*job))
                Begin(*taken);
        } catch (const Exception& error) { // the other queues go on
            LogError(kSource, error.Message());
            Queue& queue = QueueOf(job->database);
            queue.isClosed = true;
            queue.lastLook = std::chrono::steady_clock::now();
        }
    }
}

TSendQueueRunner::Queue& TSendQueueRunner::QueueOf(const QString& database)
{
    return m_queues[ParseDatabaseName(database).Text()];
}

std::optional<TSendJob> TSendQueueRunner::FindNextJob()
{
    std::optional<TSendJob> next;
    for (const ServedDatabase& database : ServedDatabases()) {
        std::optional<TSendJob> job = FindNextJob(database, QueueOf(database.file));
        if (job
            && (!next || job->priority > next->priority
                || (job->priority == next->priority && job->created < next->created)))
            next = std::move(job);
    }
    return next;
}

// A server that is away keeps whoever asks it waiting: the other queues go on meanwhile.
bool TSendQueueRunner::IsToLookAt(const ServedDatabase& database, const Queue& queue) const
{
    const std::chrono::milliseconds pause = database.isInUse
        ? (queue.isClosed ? kFaultPause : (m_hasNewJobs ? 0ms : kIdlePause))
        : (queue.isClosed ? kLongFaultPause : m_otherPause);
    if (std::chrono::steady_clock::now() < queue.lastLook + pause)
        return false;
    return database.isInUse || !IsFile(database) || queue.settled != LastWritten(database);
}

std::optional<TSendJob> TSendQueueRunner::FindNextJob(const ServedDatabase& database, Queue& queue)
{
    if (!IsToLookAt(database, queue))
        return {};
    std::optional<TSendJob> job;
    bool isSettled = false;
    try {
        queue.isClosed = !queue.isReleased && IsReadOnly(GetConnection(database.file));
        if (!queue.isClosed) {
            if (!queue.isReleased)
                ReleaseInterruptedJobs(database.file);
            queue.isReleased = true;
            job = FindDueJob(database.file);
        }
        isSettled = !database.isInUse && !job && !HasWaitingJobs(database.file);
        queue.fault.clear();
    } catch (const Exception& error) {
        queue.isClosed = true;
        if (database.isInUse && std::exchange(queue.fault, error.Message()) != error.Message())
            LogError(kSource, error.Message());
    }
    if (job)
        return job;
    queue.lastLook = std::chrono::steady_clock::now();
    if (!database.isInUse && IsFile(database)) // another workstation can't open one that is open here
        GetConnectionPool().DropIdleConnections(database.file);
    queue.settled = isSettled && m_newJobs == NewSendJobs() ? LastWritten(database) : QDateTime();
    return {};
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
