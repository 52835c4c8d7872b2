// Listeners in the order in which they came, each once. They are not owned: a listener leaves before it goes.
#pragma once

#include <algorithm>
#include <mutex>
#include <vector>

template <class Listener> class ObserverList
{
public:
    void Add(Listener* listener)
    {
        const std::lock_guard lock(m_mutex);
        if (listener && std::ranges::find(m_listeners, listener) == m_listeners.end())
            m_listeners.push_back(listener);
    }
    void Remove(Listener* listener)
    {
        const std::lock_guard lock(m_mutex);
        std::erase(m_listeners, listener);
    }
    bool Contains(Listener* listener) const
    {
        const std::lock_guard lock(m_mutex);
        return std::ranges::find(m_listeners, listener) != m_listeners.end();
    }

    // Calls every listener outside the lock. One that leaves while the others are being told is not called
    // any more.
    template <class Call> void Notify(Call call) const
    {
        std::vector<Listener*> listeners;
        {
            const std::lock_guard lock(m_mutex);
            listeners = m_listeners;
        }
        for (Listener* listener : listeners)
            if (Contains(listener))
                call(*listener);
    }

private:
    mutable std::mutex m_mutex;
    std::vector<Listener*> m_listeners;
};
