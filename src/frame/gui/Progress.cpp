/*
 * Keeps the percentage of each running operation in one map and reports the lowest to the
 * listeners in the main thread. Beginning, advancing and ending an operation all go through Set,
 * which changes the map under the mutex and asks for a report unless one is due already.
 */
#include "frame/gui/Progress.h"

#include "platform/MainThread.h"

#include <map>

namespace {

class TRunningOperations
{
public:
    void Set(const TProgress* operation, std::optional<int> percent)
    {
        const std::lock_guard lock(m_mutex);
        if (percent)
            m_percents[operation] = std::clamp(*percent, 0, 100);
        else
            m_percents.erase(operation);
        // Ten changes before Tell runs cause one report, with the latest values. Tell has to run
        // later, not within this call: the mutex is held here and TakeLowest locks it again.
        if (!std::exchange(m_isToldSoon, true))
            RunInMainThread([this] { Tell(); });
    }
    Subscription Add(IProgressListener* listener) { return m_listeners.Add(listener); }

private:
    void Tell()
    {
        const std::optional<int> percent = TakeLowest();
        m_listeners.Notify([&](IProgressListener& listener) { listener.ProgressChanged(percent); });
    }
    std::optional<int> TakeLowest()
    {
        const std::lock_guard lock(m_mutex);
        // Reset under the lock that guards the reading, so a change after it asks for a new
        // report.
        m_isToldSoon = false;
        const auto lowest =
            std::ranges::min_element(m_percents, {}, [](const auto& entry) { return entry.second; });
        return lowest == m_percents.end() ? std::nullopt : std::optional(lowest->second);
    }

    std::mutex m_mutex;
    std::map<const TProgress*, int> m_percents;
    bool m_isToldSoon = false;
    ObserverList<IProgressListener> m_listeners;
};

TRunningOperations& Running()
{
    static TRunningOperations operations;
    return operations;
}

}

TProgress::TProgress()
{
    Running().Set(this, 0);
}

TProgress::~TProgress()
{
    Running().Set(this, {});
}

void TProgress::SetPercent(int percent)
{
    Running().Set(this, percent);
}

Subscription AddProgressListener(IProgressListener* listener)
{
    return Running().Add(listener);
}
