// Images are decoded before the user comes to them.
#pragma once

#include "viewer/stack/Stack.h"

#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>

// Several threads decode what lies around the shown images of each series area, nearest first. When the
// pixels of the program fill the memory that loading may use, images far from those give theirs up.
class TPrefetch : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{52A1B3E8-6E5F-4C34-8F0B-9D7C1E0A4B62}";

    TPrefetch();
    explicit TPrefetch(std::int64_t memoryLimit); // bytes
    ~TPrefetch() override { Finalize(); }

    QString GetServiceName() const override { return QStringLiteral("Prefetch"); }
    void Finalize() override; // ends the threads

    // Main thread: the area shows other images now. What it asked for before and still waits is forgotten.
    void FetchAround(TSeriesArea& area);
    void Forget(const TSeriesArea& area);

private:
    // What the area is about to show. Items are only compared: they may be gone.
    struct Around
    {
        int index = 0;
        std::set<const IDataItem*> items;
    };

    void MakeRoom(std::int64_t size) const;
    void Run(const std::stop_token& stop);
    std::optional<StackImage> TakeNext();
    void Fetch(const StackImage& image) const;

    const std::int64_t m_memoryLimit;
    std::map<const TSeriesArea*, Around> m_around; // main thread only
    std::mutex m_mutex;
    std::condition_variable_any m_wake;
    std::map<const TSeriesArea*, std::vector<StackImage>> m_requests; // the next image to fetch stands last
    const TSeriesArea* m_latest = nullptr;                            // its images come first
    std::vector<std::jthread> m_threads; // last: they start when all else is there
};
