// Owned pixel bytes that know their size. Pixels never travel as a bare address.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

class TPixelBlock
{
public:
    // The bytes start at zero, so that a short read never shows what was in memory before.
    explicit TPixelBlock(std::size_t size);
    ~TPixelBlock();
    TPixelBlock(const TPixelBlock&) = delete;
    TPixelBlock& operator=(const TPixelBlock&) = delete;

    std::size_t Size() const { return m_size; }
    std::span<std::uint8_t> Bytes() { return {m_bytes.get(), m_size}; }
    std::span<const std::uint8_t> Bytes() const { return {m_bytes.get(), m_size}; }

    // The whole 16-bit words of the block, in host order.
    std::span<std::uint16_t> Words() { return {reinterpret_cast<std::uint16_t*>(m_bytes.get()), m_size / 2}; }
    std::span<const std::uint16_t> Words() const
    {
        return {reinterpret_cast<const std::uint16_t*>(m_bytes.get()), m_size / 2};
    }

    // Called in any thread that finds no memory for a new block, which is then tried once more. It gives back
    // pixels that nobody looks at.
    static void SetOnShortage(void (*release)()) { s_onShortage = release; }

    // Bytes held by all blocks of the process; the loaders keep below their limits by it.
    static std::int64_t TotalBytes();

private:
    struct Free
    {
        std::size_t pages; // bytes that came from the system; 0: from the heap
        void operator()(std::uint8_t* bytes) const;
    };
    using Memory = std::unique_ptr<std::uint8_t[], Free>;

    static Memory TryAllocate(std::size_t size); // null when there is none
    static Memory Allocate(std::size_t size);

    static inline std::atomic<void (*)()> s_onShortage = nullptr;

    Memory m_bytes;
    std::size_t m_size;
};

using PixelBlockPtr = std::shared_ptr<TPixelBlock>;
using ConstPixelBlockPtr = std::shared_ptr<const TPixelBlock>;
