// How much memory the machine has, and how much of it this program holds.
#pragma once

#include <cstdint>

struct SystemMemory
{
    std::int64_t total = 0;     // bytes of physical memory
    std::int64_t available = 0; // bytes that can be had without swapping
    std::int64_t ownUse = 0;    // bytes of physical memory that this process holds

    int LoadPercent() const { return total > 0 ? static_cast<int>(100 * (total - available) / total) : 100; }
};

// Asks the system afresh. All zero, and so full, when it doesn't answer.
SystemMemory ReadSystemMemory();
