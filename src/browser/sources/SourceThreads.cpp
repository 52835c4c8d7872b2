/*
 * Runs each call in a detached thread and lists its stop source until the call has ended. The
 * destructor asks all calls to stop and waits at most 500 ms. The threads share ownership of
 * Running, so a call that takes longer can still remove its entry afterwards.
 */
#include "browser/sources/SourceThreads.h"

#include "platform/Worker.h"

#include <list>

struct TSourceThreads::Running
{
    std::mutex mutex;
    std::condition_variable changed;
    std::list<std::stop_source> calls;
};

TSourceThreads::TSourceThreads()
    : m_running(std::make_shared<Running>())
{
}

TSourceThreads::~TSourceThreads()
{
    std::unique_lock lock(m_running->mutex);
    // Copied because calls that end may erase their entries while the lock is released. A copy
    // shares its stop state with the original.
    const std::list<std::stop_source> calls = m_running->calls;
    lock.unlock(); // a request to stop runs functions of the call, which must not find the lock taken
    for (std::stop_source call : calls)
        call.request_stop();
    lock.lock();
    m_running->changed.wait_for(
        lock, std::chrono::milliseconds(500), [&] { return m_running->calls.empty(); });
}

std::stop_source TSourceThreads::Start(const QString& name, std::function<void(std::stop_token)> call)
{
    std::stop_source stop;
    std::unique_lock lock(m_running->mutex);
    const auto entry = m_running->calls.insert(m_running->calls.end(), stop);
    lock.unlock();

    const auto leave = [running = m_running, entry] {
        const std::lock_guard guard(running->mutex);
        running->calls.erase(entry);
        running->changed.notify_all();
    };
    try {
        std::thread([name, leave, token = stop.get_token(), call = std::move(call)]() mutable {
            PrepareWorkerThread(name, WorkerPriority::Normal);
            try {
                call(token);
            } catch (...) {
                ReportWorkerError(name);
            }
            call = nullptr; // frees what the call held before the thread counts as ended
            leave();
        }).detach();
    } catch (...) {
        // No thread will remove the entry now, and the destructor would wait for it in vain.
        leave();
        throw;
    }
    return stop;
}
