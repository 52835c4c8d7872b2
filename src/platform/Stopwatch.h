// Adds up the time between its starts and stops.
#pragma once

#include <chrono>
#include <optional>

class TStopwatch
{
public:
    void Start() { m_start = Clock::now(); }
    void Stop()
    {
        m_total = Elapsed();
        m_start.reset();
    }

    // While it runs, up to now.
    std::int64_t ElapsedMicroseconds() const
    {
        return std::chrono::duration_cast<std::chrono::microseconds>(Elapsed()).count();
    }
    std::int64_t ElapsedMilliseconds() const { return (ElapsedMicroseconds() + 500) / 1000; }

private:
    using Clock = std::chrono::steady_clock;

    Clock::duration Elapsed() const { return m_start ? m_total + (Clock::now() - *m_start) : m_total; }

    Clock::duration m_total{};
    std::optional<Clock::time_point> m_start;
};
