// Bursts of requests that end in a few calls.
#pragma once

#include <QTimer>

#include <functional>

// Calls a function at once, then at most once an interval however often it is asked, and always once more
// after the last request. Main thread only.
class TThrottle
{
public:
    static constexpr int kInterval = 40; // milliseconds: what a user still sees as following his hand

    explicit TThrottle(std::function<void()> call, int interval = kInterval);

    void Request();
    void Cancel();

private:
    void Call();

    const std::function<void()> m_call;
    QTimer m_timer;
    bool m_isDue = false;
};
