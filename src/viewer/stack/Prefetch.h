// Images are decoded before the user comes to them.
#pragma once

#include "viewer/stack/Stack.h"

#include <condition_variable>
#include <mutex>
#include <thread>

// Several threads decode what lies around the shown images of each series area, nearest first. Nothing is
// decoded ahead when the pixels of the program fill the memory that loading may use.
class TPrefetch : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{52A1B3E8-6E5F-4C34-8F0B-9D7C1E0A4B62}";

    TPrefetch();
    ~TPrefetch() override { Finalize(); }

    QString GetServiceName() const override { return QStringLiteral("Prefetch"); }
    void Finalize() override; // ends the threads

    // Main thread: the area shows other images now. What it asked for before and still waits is forgotten.
    void FetchAround(TSeriesArea& area);
    void Forget(const TSeriesArea& area);

private:
    struct Requests
    {
        std::vector<StackImage> images; // the next one is the last
        int index = 0;                  // where the area was then
    };

    void Run(const std::stop_token& stop);
    std::optional<StackImage> TakeNext();
    void Fetch(const StackImage& image) const;

    const std::int64_t m_memoryLimit;
    std::mutex m_mutex;
    std::condition_variable_any m_wake;
    std::map<const TSeriesArea*, Requests> m_requests;
    const TSeriesArea* m_latest = nullptr; // its images come first
    std::vector<std::jthread> m_threads;   // last: they start when all else is there
};
