/*
 * Runs work in a single thread while the caller waits. Start queues it and returns a future, which
 * carries the end of the work or its exception back to Run or RunAtEnd.
 */
#include "browser/tools/BusyThread.h"

#include <QEventLoop>

TBusyThread::TBusyThread()
    : m_worker(QStringLiteral("Busy"), [](const Task& task, const std::stop_token&) { (*task)(); })
{
}

std::future<void> TBusyThread::Start(std::function<void()> work)
{
    // The task is shared because a packaged_task can't be copied.
    const auto task = std::make_shared<std::packaged_task<void()>>(std::move(work));
    std::future<void> done = task->get_future();
    m_worker.Enqueue(task);
    return done;
}

void TBusyThread::Run(std::function<void()> work)
{
    constexpr std::chrono::milliseconds kPaintInterval(20);
    std::future<void> done = Start(std::move(work));
    while (done.wait_for(kPaintInterval) != std::future_status::ready) {
        // Events handled without a loop of their own would also delete a closed menu whose entry waits here.
        QEventLoop loop;
        // Queued, so that the loop handles the events already waiting and then ends.
        QMetaObject::invokeMethod(&loop, &QEventLoop::quit, Qt::QueuedConnection);
        loop.exec(QEventLoop::ExcludeUserInputEvents);
    }
    done.get();
}

void TBusyThread::RunAtEnd(std::function<void()> work)
{
    Start(std::move(work)).get();
}
