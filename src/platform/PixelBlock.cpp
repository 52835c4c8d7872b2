#include "platform/PixelBlock.h"

#include <atomic>
#include <cstdlib>
#include <new>

namespace {
std::atomic<std::int64_t> totalBytes = 0;
}

// calloc gets untouched zero pages from the system for large blocks, which costs nothing until they are written.
TPixelBlock::TPixelBlock(std::size_t size)
    : m_bytes(static_cast<std::uint8_t*>(std::calloc(size ? size : 1, 1)))
    , m_size(size)
{
    if (!m_bytes)
        throw std::bad_alloc();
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
    std::free(bytes);
}
