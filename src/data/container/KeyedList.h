// A list of shared objects in an order, each with a number by which it is found. Who derives from it hears of
// every change.
#pragma once

#include "data/container/SharedList.h"
#include "platform/Exception.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

// Any thread may read. One thread changes it, and is told of the change before it goes on.
template <class T> class KeyedList
{
public:
    using ItemPtr = std::shared_ptr<T>;
    using Items = SharedList<ItemPtr>;

    // The items of this moment, for walking: the result never changes, and taking it costs the same at any
    // length.
    Items GetReadAccess() const
    {
        const std::lock_guard lock(m_mutex);
        return m_items;
    }
    int GetCount() const { return GetReadAccess().Count(); }
    // Grows with every change.
    int GetChangeCount() const
    {
        const std::lock_guard lock(m_mutex);
        return m_changeCount;
    }

    // Raises EListError outside the list.
    ItemPtr Get(int index) const
    {
        const Items items = GetReadAccess();
        CheckIndex(index, items.Count());
        return items[index];
    }
    // Null when there is none.
    ItemPtr Find(int key) const
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_byKey.find(key);
        return found == m_byKey.end() ? nullptr : found->second.item;
    }
    bool ContainsKey(int key) const { return Find(key) != nullptr; }
    // -1 when there is none.
    int IndexOfKey(int key) const { return IndexOf(Find(key).get()); }
    int IndexOf(const T* item) const
    {
        const Items items = GetReadAccess();
        const auto found = std::ranges::find(items, item, &ItemPtr::get);
        return found == items.end() ? -1 : static_cast<int>(found - items.begin());
    }

    void Delete(int index)
    {
        const ItemPtr item = Take(index);
        Tell([&] { ItemRemoved(item, index); }); // last, as the list may be deleted by whoever hears of it
    }
    // Both answer the former index. When the item isn't here, they answer -1 and nobody is told.
    int Remove(const T& item)
    {
        const int index = IndexOf(&item);
        if (index >= 0)
            Delete(index);
        return index;
    }
    int RemoveByKey(int key)
    {
        const ItemPtr item = Find(key);
        return item ? Remove(*item) : -1;
    }

protected:
    KeyedList() = default;
    ~KeyedList() = default;

    // These are called after each change, without a lock.
    virtual void ItemAdded(const ItemPtr&, int /*index*/) { }
    virtual void ItemRemoved(const ItemPtr&, int /*formerIndex*/) { }
    virtual void ItemsCleared(const Items& /*former*/) { }
    virtual void ItemsChanged() { } // after a new order, or after an update

    // Changes between these two are told at once by ItemsChanged. Updates nest.
    void BeginUpdate()
    {
        if (m_updates++ == 0)
            m_toldChanges = GetChangeCount();
    }
    void EndUpdate()
    {
        if (m_updates == 0)
            throw Exception(QStringLiteral("EndUpdate without BeginUpdate"));
        if (--m_updates == 0 && m_toldChanges != GetChangeCount())
            ItemsChanged();
    }
    bool IsUpdating() const { return m_updates > 0; }

    void Insert(int index, int key, const ItemPtr& item)
    {
        {
            const std::lock_guard lock(m_mutex);
            CheckIndex(index, m_items.Count() + 1);
            if (index == m_items.Count())
                m_items.Append(item);
            else
                m_items.Insert(index, item);
            m_byKey.emplace(key, Entry{item, ++m_changeCount});
        }
        Tell([&] { ItemAdded(item, index); });
    }
    // The index at which the item belongs: behind all others that don't come after it. The list must be in
    // that order already.
    template <class RankOf> int PlaceFor(const T& item, bool descending, RankOf rankOf) const
    {
        const Items items = GetReadAccess();
        const auto isBefore = [descending](
                                  const auto& a, const auto& b) { return descending ? a > b : a < b; };
        const auto next = std::ranges::upper_bound(
            items, rankOf(item), isBefore, [&](const ItemPtr& other) { return rankOf(*other); });
        return static_cast<int>(next - items.begin());
    }
    // Puts the item in the place of another one, as if it had come when that came. Nobody is told.
    void Exchange(int index, int key, const ItemPtr& item)
    {
        const std::lock_guard lock(m_mutex);
        CheckIndex(index, m_items.Count());
        std::vector<ItemPtr> items(m_items.begin(), m_items.end());
        const auto former = EntryOf(std::exchange(items[static_cast<std::size_t>(index)], item));
        const int arrival = former->second.arrival;
        m_byKey.erase(former);
        m_byKey.emplace(key, Entry{item, arrival});
        m_items = Items(std::move(items));
        ++m_changeCount;
    }
    void Clear()
    {
        Items former;
        {
            const std::lock_guard lock(m_mutex);
            if (m_items.IsEmpty())
                return;
            ++m_changeCount;
            m_byKey.clear();
            former = std::exchange(m_items, {});
        }
        Tell([&] { ItemsCleared(former); });
    }

    // The callable gets a vector of the items, to put them in another order.
    template <class Arrange> void Reorder(Arrange arrange)
    {
        {
            const std::lock_guard lock(m_mutex);
            std::vector<ItemPtr> items(m_items.begin(), m_items.end());
            arrange(items);
            if (std::ranges::equal(items, m_items))
                return;
            m_items = Items(std::move(items));
            ++m_changeCount;
        }
        Tell([this] { ItemsChanged(); });
    }
    void ReorderByArrival()
    {
        Reorder([this](std::vector<ItemPtr>& items) {
            std::unordered_map<const T*, int> arrivals;
            for (const auto& [key, entry] : m_byKey)
                arrivals[entry.item.get()] = entry.arrival;
            std::ranges::sort(items, {}, [&](const ItemPtr& item) { return arrivals[item.get()]; });
        });
    }

private:
    struct Entry
    {
        ItemPtr item;
        int arrival; // a later item has a higher number
    };

    static void CheckIndex(int index, int count)
    {
        if (index < 0 || index >= count)
            throw EListError(QStringLiteral("List index out of bounds (%1)").arg(index));
    }

    auto EntryOf(const ItemPtr& item)
    {
        return std::ranges::find(m_byKey, item, [](const auto& known) { return known.second.item; });
    }
    ItemPtr Take(int index)
    {
        const std::lock_guard lock(m_mutex);
        CheckIndex(index, m_items.Count());
        ItemPtr item = m_items[index];
        m_items.Erase(index);
        m_byKey.erase(EntryOf(item));
        ++m_changeCount;
        return item;
    }
    template <class Notice> void Tell(Notice notice)
    {
        if (m_updates == 0)
            notice();
    }

    mutable std::mutex m_mutex;
    Items m_items;
    std::unordered_multimap<int, Entry> m_byKey;
    int m_changeCount = 0;

    // Only the thread that changes the list uses these.
    int m_updates = 0;
    int m_toldChanges = 0; // the changes of which everybody has heard
};
