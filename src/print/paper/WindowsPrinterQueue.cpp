/*
 * Watches the jobs of a system printer from a thread of its own and reports changes to the main
 * thread. Each round of Run looks at the queue, tells of a change, sleeps until the interval ends
 * or a command or a stop request comes, and then runs the commands. The jobs and the commands are
 * shared between the threads under one mutex, which isn't held while the server is asked.
 */
#include "print/paper/WindowsPrinterQueue.h"

#include "foundation/services/Log.h"
#include "platform/Exception.h"
#include "platform/Worker.h"

struct TWindowsPrinterQueue::Watch : std::enable_shared_from_this<Watch>
{
    using Command = std::function<void(TPrintServer&)>;

    Watch(const QString& name, ChangeEvent event)
        : printer(name)
        , onChange(std::move(event))
    {
    }

    void Run(const std::stop_token& stop, std::chrono::milliseconds interval)
    {
        PrepareWorkerThread(QStringLiteral("PrinterQueue"), WorkerPriority::Normal);
        for (bool isFirst = true; !stop.stop_requested(); isFirst = false) {
            // An empty queue equals the initial list and counts as no change, so the first look
            // tells in any case.
            if (Look(stop) || isFirst)
                Tell();
            std::unique_lock lock(mutex);
            wake.wait_for(lock, stop, interval, [this] { return !commands.empty(); });
            // The list is taken out under the lock, which is then open while a command runs, so
            // GetJobs and Enqueue don't wait for the server. Commands that come meanwhile go into
            // the emptied list, and the next wait ends at once.
            for (const Command& command : std::exchange(commands, {})) {
                lock.unlock();
                Do(command, stop);
                lock.lock();
            }
        }
    }
    // Whether something has changed. A server that doesn't answer has no jobs.
    bool Look(const std::stop_token& stop)
    {
        std::vector<TJOBINFO> found;
        try {
            found = TPrintServer(stop).GetJobs(printer);
        } catch (const Exception&) {
        }
        const std::lock_guard lock(mutex);
        const bool hasChanged = jobs != found;
        jobs = std::move(found);
        // A look that a stop request broke off may end with an empty list, which is no news.
        return hasChanged && !stop.stop_requested();
    }
    // An Exception must not leave the thread, as that would end the program. After a stop request
    // it isn't logged.
    void Do(const Command& command, const std::stop_token& stop) const
    {
        try {
            TPrintServer server(stop);
            command(server);
        } catch (const Exception& error) {
            if (!stop.stop_requested())
                LogError(printer, error.Message());
        }
    }
    void Tell()
    {
        // The call may run after the queue is gone. The weak pointer finds nothing then, and
        // onChange isn't called.
        RunInMainThread([weak = weak_from_this()] {
            if (const auto watch = weak.lock(); watch && watch->onChange)
                watch->onChange();
        });
    }
    void Enqueue(Command command)
    {
        const std::lock_guard lock(mutex);
        commands.push_back(std::move(command));
        wake.notify_one();
    }

    const QString printer;
    ChangeEvent onChange; // called in the main thread
    mutable std::mutex mutex;
    std::condition_variable_any wake;
    std::vector<TJOBINFO> jobs;
    std::vector<Command> commands;
};

TWindowsPrinterQueue::TWindowsPrinterQueue(
    const QString& printer, ChangeEvent onChange, std::chrono::milliseconds interval)
    : m_watch(std::make_shared<Watch>(printer, std::move(onChange)))
    , m_thread([watch = m_watch, interval](const std::stop_token& stop) { watch->Run(stop, interval); })
{
}

// Members go in reverse order: the thread is asked to stop and waited for, then the watch is
// released.
TWindowsPrinterQueue::~TWindowsPrinterQueue() = default;

const QString& TWindowsPrinterQueue::GetPrinter() const
{
    return m_watch->printer;
}

std::vector<TJOBINFO> TWindowsPrinterQueue::GetJobs() const
{
    const std::lock_guard lock(m_watch->mutex);
    return m_watch->jobs;
}

// Returns at once. The effect shows in GetJobs after a later look.
void TWindowsPrinterQueue::CancelJob(int id)
{
    m_watch->Enqueue([id](TPrintServer& server) { server.CancelJob(id); });
}

void TWindowsPrinterQueue::SetJobPriority(int id, const QString& priority)
{
    m_watch->Enqueue([id, priority](TPrintServer& server) { server.SetJobPriority(id, priority); });
}
