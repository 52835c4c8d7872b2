#include "platform/PixelBlock.h"

#include <cstdlib>
#include <new>

#include <sys/mman.h>

namespace {

std::atomic<std::int64_t> totalBytes = 0;

// The first write to each page of fresh memory takes longer than the pixels themselves, so that a large
// radiograph would open late. A hint: without large pages all goes on as before.
void UseLargePages(std::uint8_t* bytes, std::size_t size)
{
    constexpr std::uintptr_t kPage = 2 << 20;
    const auto address = reinterpret_cast<std::uintptr_t>(bytes);
    const std::uintptr_t begin = (address + kPage - 1) / kPage * kPage;
    const std::uintptr_t end = (address + size) / kPage * kPage;
    if (begin < end)
        madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

}

// Each large block has pages of its own, which the system gets back with it. Of the heaps that threads have,
// it gets nothing back as long as anything lies behind. Fresh pages are zero, and cost nothing until they are
// written.
TPixelBlock::Memory TPixelBlock::TryAllocate(std::size_t size)
{
    constexpr std::size_t kLarge = 16 << 10; // also slices of 128 x 128 points
    if (size >= kLarge) {
        void* const pages = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (pages != MAP_FAILED)
            return Memory(static_cast<std::uint8_t*>(pages), Free{size});
    }
    return Memory(static_cast<std::uint8_t*>(std::calloc(size ? size : 1, 1)), Free{0});
}

TPixelBlock::Memory TPixelBlock::Allocate(std::size_t size)
{
    Memory bytes = TryAllocate(size);
    const auto release = s_onShortage.load();
    if (bytes || !release)
        return bytes;
    release();
    return TryAllocate(size);
}

TPixelBlock::TPixelBlock(std::size_t size)
    : m_bytes(Allocate(size))
    , m_size(size)
{
    if (!m_bytes)
        throw std::bad_alloc();
    UseLargePages(m_bytes.get(), size);
    totalBytes += static_cast<std::int64_t>(size);
}

TPixelBlock::~TPixelBlock()
{
    totalBytes -= static_cast<std::int64_t>(m_size);
}

std::int64_t TPixelBlock::TotalBytes()
{
    return totalBytes;
}

void TPixelBlock::Free::operator()(std::uint8_t* bytes) const
{
    if (pages > 0)
        munmap(bytes, pages);
    else
        std::free(bytes);
}
