// A list that many threads read while one changes it.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

// Copies share their elements, so copying costs the same however long the list is. A copy never changes by
// what is done to another one.
template <class T> class SharedList
{
public:
    int Count() const { return m_count; }
    bool IsEmpty() const { return m_count == 0; }
    const T& operator[](int index) const { return m_store->items[static_cast<std::size_t>(index)]; }
    const T* begin() const { return m_store ? m_store->items.data() : nullptr; }
    const T* end() const { return begin() + m_count; }

    void Append(T item)
    {
        if (!ClaimNextPlace())
            Reallocate(m_count * 2 + 8);
        m_store->items[static_cast<std::size_t>(m_count++)] = std::move(item);
    }
    void Insert(int index, T item)
    {
        std::vector<T> items(begin(), end());
        items.insert(items.begin() + index, std::move(item));
        *this = SharedList(std::move(items));
    }
    void Erase(int index)
    {
        std::vector<T> items;
        items.reserve(static_cast<std::size_t>(m_count));
        items.insert(items.end(), begin(), begin() + index);
        items.insert(items.end(), begin() + index + 1, end());
        *this = SharedList(std::move(items));
    }

    SharedList() = default;
    explicit SharedList(std::vector<T> items)
        : m_count(static_cast<int>(items.size()))
    {
        m_store = std::make_shared<Store>(std::move(items), m_count);
    }

private:
    struct Store
    {
        Store(std::vector<T> values, int count)
            : items(std::move(values))
            , used(count)
        {
        }
        std::vector<T> items;  // never resized, since copies of the list read it
        std::atomic<int> used; // places that belong to some copy
    };

    // The place behind the last element, unless another copy has it.
    bool ClaimNextPlace()
    {
        int expected = m_count;
        return m_store && m_count < static_cast<int>(m_store->items.size())
            && m_store->used.compare_exchange_strong(expected, m_count + 1);
    }
    void Reallocate(int capacity)
    {
        std::vector<T> items;
        items.reserve(static_cast<std::size_t>(capacity));
        items.assign(begin(), end());
        items.resize(static_cast<std::size_t>(capacity));
        m_store = std::make_shared<Store>(std::move(items), m_count + 1);
    }

    std::shared_ptr<Store> m_store;
    int m_count = 0;
};
