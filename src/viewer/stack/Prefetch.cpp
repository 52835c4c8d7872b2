#include "viewer/stack/Prefetch.h"

#include "data/buffers/FilmFrames.h"
#include "data/container/PatientTree.h"
#include "foundation/services/Log.h"
#include "foundation/services/PluginServices.h"
#include "platform/SystemMemory.h"
#include "platform/Worker.h"
#include "viewer/grid/SeriesArea.h"

#include <numeric>

namespace {

constexpr int kAhead = 40;
constexpr int kBehind = 5;
constexpr double kMemoryShare = 0.75; // of all memory, as for images that are being loaded
constexpr std::int64_t kLargestPart = TFilmFrames::kBudget / 2; // bytes that one area may fetch ahead

std::int64_t SizeOf(const StackImage& image)
{
    return std::max<std::int64_t>(1, image.item->GetPixelDescription().PixelCount() * 4);
}

std::int64_t SizeOf(const std::vector<StackImage>& images)
{
    return std::accumulate(images.begin(), images.end(), std::int64_t{0},
        [](std::int64_t sum, const StackImage& image) { return sum + SizeOf(image); });
}

// Buffers that wait for their next user are as good as free.
std::int64_t HeldBytes()
{
    const auto allocator = FindService<IBufferAllocator>();
    return TPixelBlock::TotalBytes() - (allocator ? allocator->GetBytesCached() : 0);
}

// The images in the order in which the user is likely to come to them. What plays begins anew after the last
// one.
std::vector<StackImage> ImagesAround(
    TSeriesArea& area, const TStack& stack, bool isForward, std::int64_t largestSize)
{
    // Of a series all tiles are on the screen, of a film one frame.
    const int first = stack.IsFilm() ? stack.GetIndex() : area.GetPosition();
    const int last = stack.IsFilm() ? first : first + area.GetViewPortCount() - 1;
    std::vector<int> indexes;
    for (int i = first; i <= last; ++i)
        indexes.push_back(i);
    const int count = stack.GetCount();
    for (int i = 1; i <= std::min(kAhead, count); ++i) {
        indexes.push_back(isForward ? last + i : first - i);
        if (i <= kBehind)
            indexes.push_back(isForward ? first - i : last + i);
    }

    const bool isPlaying = area.GetCine().IsPlaying() && count > 0;
    std::vector<StackImage> images;
    std::int64_t size = 0;
    for (const int index : indexes) {
        const StackImage image = stack.GetImage(isPlaying ? (index + count) % count : index);
        if (!image.item)
            continue;
        size += SizeOf(image);
        if (size > largestSize && images.size() > 1)
            break;
        images.push_back(image);
    }
    return images;
}

}

TPrefetch::TPrefetch()
    : TPrefetch(static_cast<std::int64_t>(kMemoryShare * static_cast<double>(ReadSystemMemory().total)))
{
}

TPrefetch::TPrefetch(std::int64_t memoryLimit)
    : m_memoryLimit(memoryLimit)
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
    Around& around = m_around[&area];
    const int former = std::exchange(around.index, stack.GetIndex());
    const bool isForward = area.GetCine().IsPlaying() || stack.GetIndex() >= former;
    // All areas together leave some of the memory to others.
    const std::int64_t share = m_memoryLimit / (std::ssize(m_around) + 1);
    std::vector<StackImage> images = ImagesAround(area, stack, isForward, std::min(share, kLargestPart));
    around.items.clear();
    for (const StackImage& image : images)
        around.items.insert(image.item.get());
    {
        const std::lock_guard lock(m_mutex);
        m_requests.erase(&area); // else the threads would fetch again what MakeRoom drops
    }
    MakeRoom(SizeOf(images));

    std::ranges::reverse(images);
    const std::lock_guard lock(m_mutex);
    m_requests[&area] = std::move(images);
    m_latest = &area;
    m_wake.notify_all();
}

// Images that no area is about to show lose their pixels. Films see to their frames themselves.
void TPrefetch::MakeRoom(std::int64_t size) const
{
    const auto container = FindService<IDataContainer2>();
    const auto isEnough = [&] { return HeldBytes() + size <= m_memoryLimit; };
    if (!container || isEnough())
        return;
    std::set<const IDataItem*> kept;
    for (const auto& [area, around] : m_around)
        kept.insert(around.items.begin(), around.items.end());
    container->GetPatientsList().ForEachInstance([&](const std::shared_ptr<TInstance>& instance) {
        const auto image = Supports<IImageItem>(instance->GetDataItem());
        if (!image || image->IsMultiFrame() || kept.contains(image.get()) || isEnough())
            return;
        image->AdoptBuffer(0);
        image->ClearBufferIntf(0);
    });
}

void TPrefetch::Forget(const TSeriesArea& area)
{
    m_around.erase(&area);
    const std::lock_guard lock(m_mutex);
    m_requests.erase(&area);
}

std::optional<StackImage> TPrefetch::TakeNext()
{
    if (m_requests.empty())
        return {}; // the first threads run while services are still being registered
    if (HeldBytes() > m_memoryLimit)
        m_requests.clear(); // images nearer to the shown ones fill the memory
    const auto take = [](std::vector<StackImage>& images) {
        const StackImage next = images.back();
        images.pop_back();
        return next;
    };
    if (const auto latest = m_requests.find(m_latest); latest != m_requests.end() && !latest->second.empty())
        return take(latest->second);
    for (auto& [area, images] : m_requests)
        if (!images.empty())
            return take(images);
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
        if (image.item->GetImageBuffer(image.frame))
            return;
        // What is loaded makes room for it, and stays as long as others aren't seen later.
        const auto films = image.item->IsMultiFrame() ? FindService<TFilmFrames>() : nullptr;
        const auto hold = films ? films->HoldFrame(image.item, image.frame) : nullptr;
        image.item->LoadBuffer(image.frame);
        image.item->GetImageBuffer(image.frame); // makes the buffer that views use
    } catch (const std::exception& error) {
        LogError(GetServiceName(), QString::fromUtf8(error.what()));
    }
}
