// Listeners in the order in which they came, each once.
#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

// Whoever holds it is told of changes; it ends the subscription when it goes. The list may go first.
class [[nodiscard]] Subscription
{
public:
    Subscription() = default;
    explicit Subscription(std::shared_ptr<void> place)
        : m_place(std::move(place))
    {
    }
    Subscription(Subscription&&) = default;
    Subscription& operator=(Subscription&&) = default;

    void End() { m_place.reset(); }
    explicit operator bool() const { return m_place != nullptr; }

private:
    std::shared_ptr<void> m_place;
};

template <class Listener> class ObserverList
{
public:
    // A listener that is there already keeps its place until the last of its subscriptions ends.
    Subscription Add(Listener* listener)
    {
        if (!listener)
            return {};
        const std::lock_guard lock(m_state->mutex);
        for (const Entry& entry : m_state->entries)
            if (entry.listener == listener)
                if (auto place = entry.place.lock())
                    return Subscription(std::move(place));

        const int id = ++m_state->lastID;
        std::shared_ptr<void> place(m_state.get(), [state = std::weak_ptr(m_state), id](void*) {
            if (const auto list = state.lock()) {
                const std::lock_guard guard(list->mutex);
                std::erase_if(list->entries, [id](const Entry& entry) { return entry.id == id; });
            }
        });
        m_state->entries.push_back({listener, id, place});
        return Subscription(std::move(place));
    }
    bool Contains(const Listener* listener) const
    {
        const std::lock_guard lock(m_state->mutex);
        return std::ranges::find(m_state->entries, listener, &Entry::listener) != m_state->entries.end();
    }

    // Calls every listener outside the lock. One that leaves while the others are being told is not called
    // any more.
    template <class Call> void Notify(Call call) const
    {
        const std::shared_ptr<State> state = m_state; // kept, as a listener may delete the list
        std::vector<Entry> entries;
        {
            const std::lock_guard lock(state->mutex);
            entries = state->entries;
        }
        for (const Entry& entry : entries)
            if (IsThere(*state, entry.id))
                call(*entry.listener);
    }

private:
    struct Entry
    {
        Listener* listener;
        int id;
        std::weak_ptr<void> place;
    };
    struct State
    {
        std::mutex mutex;
        std::vector<Entry> entries;
        int lastID = 0;
    };

    static bool IsThere(State& state, int id)
    {
        const std::lock_guard lock(state.mutex);
        return std::ranges::find(state.entries, id, &Entry::id) != state.entries.end();
    }

    const std::shared_ptr<State> m_state = std::make_shared<State>();
};
