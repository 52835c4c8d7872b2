// The service behind IResourceCtrl.
#pragma once

#include "interfaces/ResourceCtrl.h"
#include "platform/SystemMemory.h"

// Answers each query from a new reading of the system's memory and stores nothing, so total and
// available come from different moments when asked one after the other.
class TResourceCtrl final : public IResourceCtrl
{
public:
    QString GetServiceName() const override { return QStringLiteral("Resource Control Unit"); }

    int GetMemoryLoad() const override { return ReadSystemMemory().LoadPercent(); }
    std::int64_t GetTotalPhysicalMemory() const override { return ReadSystemMemory().total; }
    std::int64_t GetAvailablePhysicalMemory() const override { return ReadSystemMemory().available; }
};
