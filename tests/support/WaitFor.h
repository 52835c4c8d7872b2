// Waiting for what the event loop or another thread brings.
#pragma once

#include <QCoreApplication>
#include <QDeadlineTimer>

#include <functional>

// Serves events until the condition holds. False when it doesn't within half a minute.
inline bool WaitFor(const std::function<bool()>& condition)
{
    const QDeadlineTimer deadline(30000);
    while (!condition()) {
        if (deadline.hasExpired())
            return false;
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    }
    return true;
}
