/*
 * While enabled, a timer reads the system's memory every 30 seconds and hands it to Check, which
 * compares whole megabytes with two limits and calls at most one handler. Both conditions share
 * one flag, so the second stays unreported if it arises during the first, until a check finds
 * neither.
 */
#include "foundation/services/MemoryWatch.h"

#include <cmath>

namespace {

constexpr int kIntervalMs = 30'000;
constexpr std::int64_t kMostOwnMegabytes = 1683;
constexpr std::int64_t kLeastFreeMegabytes = 400;

std::int64_t Megabytes(std::int64_t bytes)
{
    return std::llround(static_cast<double>(bytes) / (1024 * 1024));
}

}

TMemoryWatch::TMemoryWatch()
{
    m_timer.setInterval(kIntervalMs);
    QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this] { Check(ReadSystemMemory()); });
}

void TMemoryWatch::SetEnabled(bool on)
{
    on ? m_timer.start() : m_timer.stop();
}

void TMemoryWatch::Check(const SystemMemory& memory)
{
    const std::int64_t own = Megabytes(memory.ownUse);
    const std::int64_t available = Megabytes(memory.available);
    const bool isHigh = own > kMostOwnMegabytes;
    const bool isLow = available < kLeastFreeMegabytes;
    if (!isHigh && !isLow) {
        m_reported = false;
        return;
    }
    if (m_reported)
        return;
    const auto report = [this](const auto& event, std::int64_t megabytes) {
        // Set before the call: if the handler runs an event loop, the timer can fire again, and
        // that check must find the report made.
        m_reported = true;
        event(QStringLiteral("%1MB").arg(megabytes));
    };
    if (isHigh && OnProcessMemoryHigh)
        report(OnProcessMemoryHigh, own);
    else if (isLow && OnAvailableMemoryLow)
        report(OnAvailableMemoryLow, available);
}
