/*
 * Works off the send queues of several databases with one thread that looks for due jobs, and a
 * further thread for each job being sent. A round first clears away jobs that have ended, which
 * frees places and tells which targets are lost, then starts due jobs until none may begin. The
 * queues and the lost targets belong to the looking thread; a job's thread reports back through
 * its own entry in m_sending and through m_hasEnded, which cuts the wait between rounds short.
 */
#include "routing/queue/SendQueueRunner.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/Schema.h"
#include "database/store/SendJobs.h"
#include "foundation/services/Log.h"
#include "frame/config/folders/DatabaseName.h"
#include "platform/ProgramLock.h"
#include "platform/Worker.h"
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
constexpr std::chrono::seconds kLongFaultPause = 10min; // for databases that aren't in use

// The program that works off the queue holds this lock.
QString QueueLockFile()
{
    return MachineLockFile(QStringLiteral("{20CE77EE-D99F-4971-B2F5-642628A3B87B}"));
}

void TidyUp()
{
    try {
        RemoveLostJobFiles();
    } catch (const std::exception&) { // the next start tries again
    }
}

// False for a database on a server.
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
    const KnownJobs all{.last = std::numeric_limits<int>::max()};
    return std::ranges::any_of(LoadJobs(database, all), [](const TSendJob& job) {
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
    for (; !stop.stop_requested(); WaitForEnd(stop, kLookPause)) {
        // This still passes WaitForEnd, so a program that waits for its turn asks about twice a
        // second.
        if (!IsOurTurn(lock))
            continue;
        EndDoneJobs();
        const int newJobs = NewSendJobs();
        m_hasNews |= std::exchange(m_newJobs, newJobs) != newJobs;
        StartDueJobs();
        if (!std::exchange(isTidy, true))
            TidyUp();
    }
    // All are asked to stop before the first is joined, so that they wind up side by side.
    // Clearing the list joins them, and the lock is given up only after that, at the end of Run.
    for (Sending& job : m_sending)
        job.thread.request_stop();
    m_sending.clear();
    m_follower.ForgetJobs();
    m_queues.clear();
    m_lostTargets.clear();
}

void TSendQueueRunner::WaitForEnd(const std::stop_token& stop, std::chrono::milliseconds time)
{
    std::unique_lock lock(m_endMutex);
    m_end.wait_for(lock, stop, time, [this] { return m_hasEnded; });
    m_hasEnded = false;
}

void TSendQueueRunner::EndDoneJobs()
{
    // Erasing an entry joins its thread, which may still need m_endMutex for its last lines: the
    // mutex must not be held here.
    const std::size_t ended = std::erase_if(m_sending, [this](const Sending& job) {
        if (!job.isDone)
            return false;
        if (job.isTargetLost)
            m_lostTargets.insert(job.target);
        else
            m_lostTargets.erase(job.target);
        return true;
    });
    m_hasNews |= ended > 0;
}

void TSendQueueRunner::StartDueJobs()
{
    while (const std::optional<TSendJob> job = ChooseJob(FindDueJobs())) {
        m_hasNews = true; // another job may be due
        try {
            m_follower.JobBegins(*job);
            if (const auto taken = TakeJob(*job))
                Begin(*taken);
        } catch (const std::exception& error) { // the other queues go on
            LogError(kSource, QString::fromUtf8(error.what()));
            Queue& queue = QueueOf(job->database);
            // Closing the queue keeps the loop from choosing the same job again at once: the next
            // look comes after kFaultPause or kLongFaultPause.
            queue.isClosed = true;
            queue.hasDueJobs = false;
            queue.lastLook = std::chrono::steady_clock::now();
        }
    }
    m_hasNews = false;
}

// While others wait, each target has one job at a time. One that was lost before never takes the last free
// place.
std::optional<TSendJob> TSendQueueRunner::ChooseJob(const std::vector<TSendJob>& due) const
{
    std::set<JobTarget> busy;
    for (const Sending& job : m_sending)
        busy.insert(job.target);
    const auto isLost = [this](const TSendJob& job) { return m_lostTargets.contains(job.GetTarget()); };
    const auto mayBegin = [&](const TSendJob& job) {
        if (busy.contains(job.GetTarget()))
            return !isLost(job) && m_sending.size() < kMostJobs;
        // With three targets busy, a reachable one passes as 3 < 4, but a lost one is held back as
        // 3 + 1 isn't less than 4.
        return busy.size() + isLost(job) < kMostTargets;
    };
    // The smallest tuple wins, and false comes before true: idle targets first, then jobs without
    // trouble so far, then the higher priority, then the older job. A LOW job at its first try
    // thus precedes a HIGH one that is retried, if both targets are idle.
    const auto turn = [&](const TSendJob& job) {
        return std::tuple(busy.contains(job.GetTarget()), isLost(job) || job.retries > 0,
            -static_cast<int>(job.priority), job.created);
    };
    std::optional<TSendJob> next;
    for (const TSendJob& job : due)
        if (mayBegin(job) && (!next || turn(job) < turn(*next)))
            next = job;
    return next;
}

TSendQueueRunner::Queue& TSendQueueRunner::QueueOf(const QString& database)
{
    // A new queue has the present time as its last look: a database that isn't in use first waits
    // m_otherPause, while news lets one in use through at once.
    return m_queues[ParseDatabaseName(database).Text()];
}

std::vector<TSendJob> TSendQueueRunner::FindDueJobs()
{
    std::vector<TSendJob> due;
    for (const ServedDatabase& database : ServedDatabases())
        std::ranges::move(FindDueJobs(database, QueueOf(database.file)), std::back_inserter(due));
    return due;
}

// A server that is away keeps whoever asks it waiting, and so the other queues: it is asked less often.
bool TSendQueueRunner::IsToLookAt(const ServedDatabase& database, const Queue& queue) const
{
    std::chrono::milliseconds pause = database.isInUse ? kIdlePause : m_otherPause;
    if (queue.isClosed)
        pause = database.isInUse ? kFaultPause : kLongFaultPause;
    else if (m_hasNews && (database.isInUse || queue.hasDueJobs))
        pause = 0ms;
    if (std::chrono::steady_clock::now() < queue.lastLook + pause)
        return false;
    // A file that isn't in use is skipped while its time is still the one noted when nothing was
    // left to send.
    return database.isInUse || !IsFile(database) || queue.settled != LastWritten(database);
}

std::vector<TSendJob> TSendQueueRunner::FindDueJobs(const ServedDatabase& database, Queue& queue)
{
    if (!IsToLookAt(database, queue))
        return {};
    std::vector<TSendJob> due;
    bool isSettled = false;
    try {
        queue.isClosed = !queue.isReleased && IsReadOnly(GetConnection(database.file));
        if (!queue.isClosed) {
            // This must come before the run takes jobs from the database: later, a job marked as
            // Sending may be one of its own.
            if (!queue.isReleased)
                ReleaseInterruptedJobs(database.file);
            queue.isReleased = true;
            m_follower.SendRest(database.file, database.isInUse ? kIdlePause : 0s);
            due = ::FindDueJobs(database.file);
        }
        isSettled = !database.isInUse && due.empty() && !HasWaitingJobs(database.file);
        queue.fault.clear();
    } catch (const std::exception& error) {
        queue.isClosed = true;
        const QString fault = QString::fromUtf8(error.what());
        if (database.isInUse && std::exchange(queue.fault, fault) != fault)
            LogError(kSource, fault);
    }
    queue.hasDueJobs = !due.empty();
    queue.lastLook = std::chrono::steady_clock::now();
    if (due.empty() && !database.isInUse
        && IsFile(database)) // other workstations can't open a file that is open here
        GetConnectionPool().DropIdleConnections(database.file);
    // The time is read after the look, so a job added in between would hide behind it. The count
    // of new jobs must therefore still be that of the start of the round; otherwise the file isn't
    // taken as settled.
    queue.settled = isSettled && m_newJobs == NewSendJobs() ? LastWritten(database) : QDateTime();
    return due;
}

void TSendQueueRunner::Begin(const TSendJob& job)
{
    // The thread keeps a reference to its entry, which a list leaves in place when others come and
    // go.
    Sending& sending = m_sending.emplace_back(job.GetTarget());
    try {
        sending.thread = std::jthread([this, &sending, job](std::stop_token stop) {
            PrepareWorkerThread(QStringLiteral("Send"), WorkerPriority::Low);
            try {
                sending.isTargetLost = !TJobSender(job).Run(std::move(stop));
            } catch (...) {
                ReportWorkerError(QStringLiteral("Send"));
            }
            // Set after isTargetLost, which EndDoneJobs reads once it sees this. It is also set
            // after an exception, as the entry would otherwise keep its place for good.
            sending.isDone = true;
            const std::lock_guard lock(m_endMutex);
            m_hasEnded = true;
            m_end.notify_one();
        });
    } catch (...) { // there are too many threads: the job waits
        m_sending.pop_back();
        ReleaseJob(job);
        throw;
    }
}

bool IsDicomServiceRunning()
{
    // If the lock is free, the probe takes it and gives it back when it leaves scope.
    QLockFile lock(QueueLockFile());
    return !IsOurTurn(lock);
}
