#include "viewer/stack/Prefetch.h"

#include "data/buffers/FilmFrames.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "platform/SystemMemory.h"
#include "platform/Worker.h"
#include "viewer/grid/SeriesArea.h"

namespace {

constexpr int kAhead = 40;
constexpr int kBehind = 5;
constexpr double kMemoryShare = 0.75;                           // as for images that are being loaded
constexpr std::int64_t kLargestPart = TFilmFrames::kBudget / 2; // of the memory that one area fetches ahead

std::int64_t SizeOf(const StackImage& image)
{
    return std::max<std::int64_t>(1, image.item->GetPixelDescription().PixelCount() * 4);
}

// In the order in which the user is likely to come to them.
std::vector<StackImage> ImagesAround(const TSeriesArea& area, const TStack& stack, bool isForward)
{
    // Of a series all tiles are on the screen, of a film one frame.
    const int first = stack.IsFilm() ? stack.GetIndex() : area.GetPosition();
    const int last = stack.IsFilm() ? first : first + area.GetViewPortCount() - 1;
    std::vector<int> indexes;
    for (int i = first; i <= last; ++i)
        indexes.push_back(i);
    for (int i = 1; i <= kAhead; ++i) {
        indexes.push_back(isForward ? last + i : first - i);
        if (i <= kBehind)
            indexes.push_back(isForward ? first - i : last + i);
    }

    std::vector<StackImage> images;
    std::int64_t size = 0;
    for (const int index : indexes) {
        const StackImage image = stack.GetImage(index);
        if (!image.item)
            continue;
        size += SizeOf(image);
        if (size > kLargestPart && images.size() > 1)
            break;
        images.push_back(image);
    }
    return images;
}

}

TPrefetch::TPrefetch()
    : m_memoryLimit(static_cast<std::int64_t>(kMemoryShare * static_cast<double>(ReadSystemMemory().total)))
{
    const unsigned count = std::max(2U, std::thread::hardware_concurrency() / 2);
    for (unsigned i = 0; i < count; ++i)
        m_threads.emplace_back([this](const std::stop_token& stop) { Run(stop); });
}

void TPrefetch::Finalize()
{
    for (std::jthread& thread : m_threads)
        thread.request_stop();
    m_threads.clear();
    m_requests.clear();
}

void TPrefetch::FetchAround(TSeriesArea& area)
{
    const TStack stack(area);
    const std::lock_guard lock(m_mutex);
    Requests& requests = m_requests[&area];
    const int former = std::exchange(requests.index, stack.GetIndex());
    requests.images = ImagesAround(area, stack, stack.GetIndex() >= former);
    std::ranges::reverse(requests.images);
    m_latest = &area;
    m_wake.notify_all();
}

void TPrefetch::Forget(const TSeriesArea& area)
{
    const std::lock_guard lock(m_mutex);
    m_requests.erase(&area);
}

std::optional<StackImage> TPrefetch::TakeNext()
{
    const auto take = [](Requests& requests) {
        const StackImage next = requests.images.back();
        requests.images.pop_back();
        return next;
    };
    if (const auto latest = m_requests.find(m_latest);
        latest != m_requests.end() && !latest->second.images.empty())
        return take(latest->second);
    for (auto& [area, requests] : m_requests)
        if (!requests.images.empty())
            return take(requests);
    return {};
}

void TPrefetch::Run(const std::stop_token& stop)
{
    PrepareWorkerThread(QStringLiteral("Prefetch"), WorkerPriority::Normal);
    while (!stop.stop_requested()) {
        std::optional<StackImage> next;
        {
            std::unique_lock lock(m_mutex);
            m_wake.wait(lock, stop, [&] { return (next = TakeNext()).has_value(); });
        }
        if (next)
            Fetch(*next);
    }
}

void TPrefetch::Fetch(const StackImage& image) const
{
    try {
        if (image.item->GetImageBuffer(image.frame) || TPixelBlock::TotalBytes() > m_memoryLimit)
            return;
        // What is loaded makes room for it, and stays as long as others aren't seen later.
        const auto films = image.item->IsMultiFrame() ? FindService<TFilmFrames>() : nullptr;
        const auto hold = films ? films->HoldFrame(image.item, image.frame) : nullptr;
        image.item->LoadBuffer(image.frame);
        image.item->GetImageBuffer(image.frame); // as it is shown
    } catch (const std::exception& error) {
        LogError(GetServiceName(), QString::fromUtf8(error.what()));
    }
}
