#include "platform/MainThread.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>

#include <exception>

bool IsMainThread()
{
    return !qApp || QThread::currentThread() == qApp->thread();
}

void RunInMainThread(std::function<void()> call)
{
    if (qApp)
        QMetaObject::invokeMethod(qApp, std::move(call), Qt::QueuedConnection);
}

void Synchronize(const std::function<void()>& call)
{
    if (IsMainThread()) {
        call();
        return;
    }
    std::exception_ptr error;
    QMetaObject::invokeMethod(
        qApp,
        [&] {
            try {
                call();
            } catch (...) {
                error = std::current_exception();
            }
        },
        Qt::BlockingQueuedConnection);
    if (error)
        std::rethrow_exception(error);
}

void ServeSynchronizedCalls()
{
    if (qApp)
        QCoreApplication::sendPostedEvents(qApp, QEvent::MetaCall);
}
