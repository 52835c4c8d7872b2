#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>

// Ends at once when the thread has to stop.
inline void Pause(const std::stop_token& stop, std::chrono::milliseconds time)
{
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, stop, time, [] { return false; });
}
