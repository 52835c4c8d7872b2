#include "platform/MainThread.h"

#include "platform/Worker.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>

#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>

namespace {

// The calls that wait for the main thread. They pass through a lock of our own, which the thread sanitizer
// sees, unlike those of Qt; Qt only wakes the main thread, once for each call.
class TWaitingCalls : public QObject
{
public:
    static TWaitingCalls& Instance()
    {
        static TWaitingCalls calls;
        return calls;
    }

    void Add(std::function<void()> call)
    {
        {
            const std::lock_guard lock(m_mutex);
            m_calls.push_back(std::move(call));
        }
        QCoreApplication::postEvent(this, new QEvent(QEvent::User));
    }
    bool RunNext()
    {
        std::function<void()> call;
        {
            const std::lock_guard lock(m_mutex);
            if (m_calls.empty())
                return false;
            call = std::move(m_calls.front());
            m_calls.pop_front();
        }
        call();
        return true;
    }

protected:
    // Another thread may still be making this object: Instance waits for that.
    void customEvent(QEvent*) override { Instance().RunNext(); }

private:
    TWaitingCalls() { moveToThread(qApp->thread()); } // the first caller may be any thread

    std::mutex m_mutex;
    std::deque<std::function<void()>> m_calls;
};

}

bool IsMainThread()
{
    return !qApp || QThread::currentThread() == qApp->thread();
}

void RunInMainThread(std::function<void()> call)
{
    if (qApp)
        TWaitingCalls::Instance().Add(std::move(call));
}

void Synchronize(const std::function<void()>& call)
{
    if (IsMainThread()) {
        call();
        return;
    }
    std::mutex mutex;
    std::condition_variable ended;
    bool hasEnded = false;
    std::exception_ptr error;
    TWaitingCalls::Instance().Add([&] {
        try {
            call();
        } catch (...) {
            error = std::current_exception();
        }
        const std::lock_guard lock(mutex);
        hasEnded = true;
        // The lock is still held: the waiting thread returns when it is free, and takes lock and condition
        // along.
        ended.notify_one();
    });
    std::unique_lock lock(mutex);
    ended.wait(lock, [&] { return hasEnded; });
    if (error)
        std::rethrow_exception(error);
}

void ServeSynchronizedCalls()
{
    for (bool isServing = true; qApp && isServing;) {
        try {
            isServing = TWaitingCalls::Instance().RunNext();
        } catch (...) {
            ReportWorkerError(QStringLiteral("Main thread"));
        }
    }
}
