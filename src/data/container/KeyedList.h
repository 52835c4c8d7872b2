// A list of shared objects, each with a number by which it is found.
#pragma once

#include "data/container/SharedList.h"
#include "platform/Exception.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

// Any thread may read; those who derive from it decide who changes it.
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
        return found == m_byKey.end() ? nullptr : found->second;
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

protected:
    KeyedList() = default;
    ~KeyedList() = default;

    void Put(int index, int key, const ItemPtr& item)
    {
        const std::lock_guard lock(m_mutex);
        CheckIndex(index, m_items.Count() + 1);
        if (index == m_items.Count())
            m_items.Append(item);
        else
            m_items.Insert(index, item);
        m_byKey.emplace(key, item);
        ++m_changeCount;
    }
    ItemPtr Take(int index)
    {
        const std::lock_guard lock(m_mutex);
        CheckIndex(index, m_items.Count());
        ItemPtr item = m_items[index];
        m_items.Erase(index);
        m_byKey.erase(std::ranges::find(m_byKey, item, [](const auto& entry) { return entry.second; }));
        ++m_changeCount;
        return item;
    }
    // Emptying an empty list is no change.
    Items TakeAll()
    {
        const std::lock_guard lock(m_mutex);
        if (!m_items.IsEmpty())
            ++m_changeCount;
        m_byKey.clear();
        return std::exchange(m_items, {});
    }
    // The callable gets a vector of the items, to put them in another order.
    template <class Arrange> void Reorder(Arrange arrange)
    {
        const std::lock_guard lock(m_mutex);
        std::vector<ItemPtr> items(m_items.begin(), m_items.end());
        arrange(items);
        m_items = Items(std::move(items));
        ++m_changeCount;
    }

private:
    static void CheckIndex(int index, int count)
    {
        if (index < 0 || index >= count)
            throw EListError(QStringLiteral("List index out of bounds (%1)").arg(index));
    }

    mutable std::mutex m_mutex;
    Items m_items;
    std::unordered_multimap<int, ItemPtr> m_byKey;
    int m_changeCount = 0;
};
