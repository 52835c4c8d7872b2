// Numbers for values, counted from 0.
#pragma once

#include <QHash>

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <vector>

// A value is known by its key, another value of the same type: equal keys have one number. May be used from
// any thread.
template <class Value> class Numbering
{
public:
    int NumberOf(const Value& value, const Value& key) { return NumberOf(value, key, key); }

    // A value with an unknown key gets the number of the other key, if that is known, else a new one.
    int NumberOf(const Value& value, const Value& key, const Value& otherKey)
    {
        {
            const std::shared_lock lock(m_mutex);
            if (const int known = Find(key, otherKey); known >= 0)
                return known;
        }
        const std::unique_lock lock(m_mutex);
        if (const int known = Find(key, otherKey); known >= 0)
            return known;
        const int number = static_cast<int>(m_values.size());
        m_values.push_back(value);
        m_numbers.insert(key, number);
        return number;
    }

    // The value as it was first seen; an empty one for a number that was never given.
    Value ValueOf(int number) const
    {
        const std::shared_lock lock(m_mutex);
        return number >= 0 && number < std::ssize(m_values) ? m_values[number] : Value();
    }

    // The latest value that satisfies the test, else the other one.
    template <class Test> Value FindLast(Test test, const Value& missing) const
    {
        const std::shared_lock lock(m_mutex);
        const auto found = std::find_if(m_values.rbegin(), m_values.rend(), test);
        return found == m_values.rend() ? missing : *found;
    }

private:
    int Find(const Value& key, const Value& otherKey) const
    {
        const auto found = m_numbers.constFind(key);
        return found != m_numbers.cend() ? *found : m_numbers.value(otherKey, -1);
    }

    mutable std::shared_mutex m_mutex;
    QHash<Value, int> m_numbers; // by key
    std::vector<Value> m_values;
};
