/*
 * A request runs the function at once if the timer is idle; otherwise it only sets m_isDue, and
 * the timeout makes one call for all that came meanwhile.
 */
#include "foundation/services/Throttle.h"

#include "foundation/services/Guarded.h"

TThrottle::TThrottle(std::function<void()> call, int interval)
    : m_call(std::move(call))
{
    m_timer.setSingleShot(true);
    m_timer.setInterval(interval);
    QObject::connect(&m_timer, &QTimer::timeout, [this] {
        if (m_isDue)
            Call();
    });
}

void TThrottle::Request()
{
    m_isDue = true;
    if (!m_timer.isActive())
        Call();
}

void TThrottle::Cancel()
{
    // The timer runs on, so a request after this still waits for the interval to end.
    m_isDue = false;
}

void TThrottle::Call()
{
    m_isDue = false;
    m_timer.start(); // first: the function may ask again
    Guarded(m_call);
}
