#include "platform/ParallelRows.h"

#include <QThreadPool>

#include <algorithm>
#include <atomic>
#include <exception>
#include <latch>
#include <memory>
#include <mutex>

namespace {

constexpr std::int64_t kWorthSharing = 200'000; // pixels; below, waking threads costs more than it saves
constexpr int kMaxThreads = 8;

// Shared with helpers that may only get a core when everything is done: those find no band left.
struct Bands
{
    Bands(int rows, int count, const std::function<void(int, int)>& work)
        : rows(rows)
        , count(count)
        , work(work)
        , pending(count)
    {
    }

    void Run()
    {
        for (int band = next++; band < count; band = next++) {
            try {
                work(Begin(band), Begin(band + 1));
            } catch (...) {
                const std::lock_guard lock(mutex);
                if (!error)
                    error = std::current_exception();
            }
            pending.count_down();
        }
    }
    int Begin(int band) const { return static_cast<int>(std::int64_t{rows} * band / count); }

    const int rows;
    const int count;
    const std::function<void(int, int)>& work; // the caller's: valid while a band is left
    std::atomic<int> next = 0;
    std::latch pending;
    std::mutex mutex;
    std::exception_ptr error;
};

}

void ForRowBands(int rows, std::int64_t pixels, const std::function<void(int, int)>& work)
{
    const int threads = std::min({rows, kMaxThreads, QThreadPool::globalInstance()->maxThreadCount()});
    if (pixels < kWorthSharing || threads < 2) {
        work(0, rows);
        return;
    }

    // More bands than threads, so that a thread that is held up keeps nobody waiting for long.
    const auto bands = std::make_shared<Bands>(rows, std::min(rows, threads * 4), work);
    for (int helper = 1; helper < threads; ++helper)
        if (!QThreadPool::globalInstance()->tryStart([bands] { bands->Run(); }))
            break;
    bands->Run();
    bands->pending.wait();
    if (bands->error)
        std::rethrow_exception(bands->error);
}
