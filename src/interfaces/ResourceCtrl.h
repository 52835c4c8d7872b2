// How much memory the machine has left, for those who decide how much to keep loaded.
#pragma once

#include "interfaces/RegisteredInterface.h"

// Asks the system afresh each time, from any thread.
class IResourceCtrl : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{7FE1C00D-5F0F-4E70-A577-8C0A7055CD39}";

    virtual int GetMemoryLoad() const = 0; // percent
    virtual std::int64_t GetTotalPhysicalMemory() const = 0;
    virtual std::int64_t GetAvailablePhysicalMemory() const = 0;
};
