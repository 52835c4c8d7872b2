#include "platform/ParallelRows.h"

#include "platform/Worker.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <latch>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace {

constexpr std::int64_t kWorthSharing = 500'000; // pixels; below, waking threads costs more than it saves
constexpr int kMaxThreads = 8;

// Outlives the call, as a helper may get a core only when everything is done. It finds no band left then.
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
    const std::function<void(int, int)>& work; // belongs to the caller, who waits while a band is left
    std::atomic<int> next = 0;
    std::latch pending;
    std::mutex mutex;
    std::exception_ptr error;
};

// Started when the first large picture comes, and kept. Where memory is short there may be fewer, or none.
std::vector<std::unique_ptr<TWorker<std::shared_ptr<Bands>>>>& Helpers()
{
    static auto helpers = [] {
        std::vector<std::unique_ptr<TWorker<std::shared_ptr<Bands>>>> workers;
        const int count = std::min<int>(std::thread::hardware_concurrency(), kMaxThreads) - 1;
        try {
            for (int i = 0; i < count; ++i)
                workers.push_back(std::make_unique<TWorker<std::shared_ptr<Bands>>>(QStringLiteral("Rows"),
                    [](std::shared_ptr<Bands>& bands, std::stop_token) { bands->Run(); }));
        } catch (const std::system_error&) {
        }
        return workers;
    }();
    return helpers;
}

}

void ForRowBands(int rows, std::int64_t pixels, const std::function<void(int, int)>& work)
{
    if (pixels < kWorthSharing || rows < 2) {
        work(0, rows);
        return;
    }
    // More bands than threads, so that a thread that is held up keeps nobody waiting for long.
    const auto bands = std::make_shared<Bands>(rows, std::min(rows, kMaxThreads * 4), work);
    for (const auto& helper : Helpers())
        helper->Enqueue(bands);
    bands->Run();
    bands->pending.wait();
    if (bands->error)
        std::rethrow_exception(bands->error);
}
