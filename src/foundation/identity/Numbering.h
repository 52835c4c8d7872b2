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
    int NumberOf(const Value& value, const Value& key)
    {
        {
            const std::shared_lock lock(m_mutex);
            if (const int known = m_numbers.value(key, -1); known >= 0)
                return known;
        }
        const std::unique_lock lock(m_mutex);
        if (const int known = m_numbers.value(key, -1); known >= 0)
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
    mutable std::shared_mutex m_mutex;
    QHash<Value, int> m_numbers; // by key
    std::vector<Value> m_values;
};
