// One setting of a configuration object, declared once with everything that is to be known of it:
//
//     ConfigValue<int> CheckResponseInterval{this, "WORKLIST_SCP_GENERAL", "CheckResponseInterval", 10,
//         {.limit = Clamp(1, 3600)}};
//
// It reads like its value, from any thread (`if (GUIConfig().StacksOnly)`). Assigning another value announces
// the key.
//
// It remembers what its file held: loading takes over only what is new in the file, and saving writes only
// what is new here. So neither undoes what the user or other programs have changed meanwhile.
#pragma once

#include "interfaces/Serializer.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <mutex>
#include <optional>

class TConfigBase;

enum ConfigFlag : unsigned
{
    NotWritten = 1,
    KeptByDefaults = 2,                     // SetDefaults leaves it as it is
    ReadOnly = NotWritten | KeptByDefaults, // maintained in the file, by hand or by other programs
    NotRead = 4,
    InMemory = NotRead | ReadOnly,
    NotAnnounced = 8
};

enum class LimitAt
{
    SetAndRead,
    Set,
    Read
};

// How a value is stored, for the usual types. Others bring functions of their own in their rules.
inline bool ReadConfigValue(const IDataReader& file, const QString& key, bool missing)
{
    return file.ReadBool(key, missing);
}
inline int ReadConfigValue(const IDataReader& file, const QString& key, int missing)
{
    return file.ReadInteger(key, missing);
}
inline double ReadConfigValue(const IDataReader& file, const QString& key, double missing)
{
    return file.ReadFloat(key, missing);
}
inline QString ReadConfigValue(const IDataReader& file, const QString& key, const QString& missing)
{
    return file.ReadString(key, missing);
}
inline QColor ReadConfigValue(const IDataReader& file, const QString& key, const QColor& missing)
{
    return file.ReadColor(key, missing);
}
inline QDate ReadConfigValue(const IDataReader& file, const QString& key, QDate missing)
{
    return file.ReadDate(key, missing);
}
inline QTime ReadConfigValue(const IDataReader& file, const QString& key, QTime missing)
{
    return file.ReadTime(key, missing);
}
template <class E>
requires std::is_enum_v<E> E ReadConfigValue(const IDataReader& file, const QString& key, E missing)
{
    return static_cast<E>(file.ReadInteger(key, static_cast<int>(missing)));
}

inline void WriteConfigValue(IDataWriter& file, const QString& key, bool value)
{
    file.WriteBool(key, value);
}
inline void WriteConfigValue(IDataWriter& file, const QString& key, int value)
{
    file.WriteInteger(key, value);
}
inline void WriteConfigValue(IDataWriter& file, const QString& key, double value)
{
    file.WriteFloat(key, value);
}
inline void WriteConfigValue(IDataWriter& file, const QString& key, const QString& value)
{
    file.WriteString(key, value);
}
inline void WriteConfigValue(IDataWriter& file, const QString& key, const QColor& value)
{
    file.WriteColor(key, value);
}
inline void WriteConfigValue(IDataWriter& file, const QString& key, QDate value)
{
    file.WriteDate(key, value);
}
inline void WriteConfigValue(IDataWriter& file, const QString& key, QTime value)
{
    file.WriteTime(key, value);
}
template <class E>
requires std::is_enum_v<E>
void WriteConfigValue(IDataWriter& file, const QString& key, E value)
{
    file.WriteInteger(key, static_cast<int>(value));
}

// Types without a usual form need both functions in their rules, or are kept in memory only.
template <class T>
concept HasUsualForm = requires(const IDataReader& reader, const QString& key, const T& value)
{
    ReadConfigValue(reader, key, value);
};

// Limits. Editors ask for a range, to offer what it holds.
template <class T> struct ConfigRange
{
    T low = std::numeric_limits<T>::lowest();
    T high = std::numeric_limits<T>::max();

    T operator()(const T& value) const { return std::clamp(value, low, high); }
};
template <class T> ConfigRange<T> Clamp(T low, T high)
{
    return {low, high};
}
template <class T> ConfigRange<T> AtLeast(T low)
{
    return {.low = low};
}
inline QString Trimmed(const QString& text)
{
    return text.trimmed();
}

template <class T> struct ConfigRules
{
    unsigned flags = 0;
    const char* notice = nullptr;          // announced in place of the key
    std::function<T(const T&)> limit = {}; // the valid value nearest to a given one
    LimitAt limitAt = LimitAt::SetAndRead;
    std::optional<T> initial = {}; // of a new object, where that isn't the default
    std::optional<T> missing = {}; // read when the key isn't there; else the value stays
    QLatin1String file = {};       // below the data folder, when it isn't the file of the object
    std::function<T(const IDataReader&, const QString& key, const T& missing)> read = {};
    std::function<void(IDataWriter&, const QString& key, const T&)> write = {};
    // Joins two changes: the own value with what has changed in the file since `before`. Without it a load
    // gives the value of the file, and a save the own one.
    std::function<T(const T& before, const T& own, const T& file)> merge = {};
    std::function<void(const IDataReader&)> loaded = {}; // called after each load
};

// A value as its configuration object sees it, whatever its type.
class ConfigEntry
{
public:
    virtual ~ConfigEntry() = default;
    ConfigEntry(const ConfigEntry&) = delete;
    ConfigEntry& operator=(const ConfigEntry&) = delete;

    QLatin1String GetFile() const { return m_file; } // empty for the file of the object

    void Load(IDataReader& reader);
    void Save(IDataWriter& writer);
    void ConfirmSaved(IDataReader& reader); // after the pass of Save was stored

    // Writes the value where the file has none.
    void FillIn(IDataReader& reader, IDataWriter& writer) const;

    // Writes into another file than that of the object, of which nothing is remembered.
    void SaveCopy(IDataWriter& writer) const;
    virtual void Forget() = 0;

    virtual bool HasDefault() const = 0;
    virtual void SetDefault() = 0;
    virtual void Keep() = 0;    // remembers the value
    virtual void Restore() = 0; // brings the remembered value back
    virtual void Renew() = 0;   // gives it the value that a new object has

protected:
    ConfigEntry(TConfigBase* owner, const char* section, const char* key, unsigned flags, const char* notice,
        QLatin1String file);

    virtual void Read(const IDataReader& reader, const QString& key) = 0;
    virtual bool WriteNews(const IDataReader& reader, IDataWriter& writer, const QString& key) = 0;
    virtual void Write(IDataWriter& writer, const QString& key) const = 0;
    virtual void Remember(const IDataReader& reader, const QString& key) = 0;

    bool HasFlag(ConfigFlag flag) const { return m_flags & flag; }
    void Announce();

private:
    TConfigBase& m_owner;
    const QLatin1String m_section;
    const QLatin1String m_key;
    const unsigned m_flags;
    const QLatin1String m_notice;
    const QLatin1String m_file;
    bool m_isWritten = false; // in a pass that may still fail
};

template <class T> class ConfigValue final : public ConfigEntry
{
public:
    ConfigValue(
        TConfigBase* owner, const char* section, const char* key, T standard = {}, ConfigRules<T> rules = {})
        : ConfigEntry(owner, section, key, rules.flags, rules.notice, rules.file)
        , m_rules(std::move(rules))
        , m_default(std::move(standard))
    {
        Renew();
    }

    T Get() const
    {
        const std::lock_guard lock(m_mutex);
        return m_value;
    }
    operator T() const { return Get(); }

    void Set(const T& value)
    {
        if (Store(m_rules.limit && m_rules.limitAt != LimitAt::Read ? m_rules.limit(value) : value))
            Announce();
    }
    void operator=(const T& value) { Set(value); }

    // Changes a copy and sets it: `Rules.Edit([](auto& rules) { rules.clear(); });`
    template <class Change> void Edit(Change change)
    {
        T value = Get();
        change(value);
        Set(value);
    }

    // Null when any value is valid, or others than those of a range.
    const ConfigRange<T>* GetRange() const { return m_rules.limit.template target<ConfigRange<T>>(); }
    bool HasDefault() const override { return !HasFlag(KeptByDefaults) && !HasFlag(NotWritten); }

    void SetDefault() override
    {
        if (!HasFlag(KeptByDefaults))
            Set(m_default);
    }
    void Keep() override { m_kept = Get(); }
    void Restore() override
    {
        if (Store(m_kept))
            Announce();
    }
    void Renew() override
    {
        const T initial = m_rules.initial.value_or(m_default);
        Store(initial);
        m_known = {initial, initial};
    }
    void Forget() override { m_known.reset(); }

private:
    // The file and the own value when they last agreed. They may differ: what is read can have other limits.
    struct Known
    {
        T inFile;
        T own;
    };

    void Read(const IDataReader& reader, const QString& key) override
    {
        const T inFile = ReadFile(reader, key, m_known ? m_known->inFile : Get());
        if (!m_known || inFile != m_known->inFile) {
            m_kept = Joined(m_kept, inFile);
            Store(Joined(Get(), inFile));
            m_known = {inFile, inFile};
        }
        if (m_rules.loaded)
            m_rules.loaded(reader);
    }
    T ReadFile(const IDataReader& reader, const QString& key, T missing) const
    {
        T value = m_rules.missing ? *m_rules.missing : std::move(missing);
        if (m_rules.read)
            value = m_rules.read(reader, key, value);
        else if constexpr (HasUsualForm<T>)
            value = ReadConfigValue(reader, key, value);
        return m_rules.limit && m_rules.limitAt != LimitAt::Set ? m_rules.limit(value) : value;
    }
    T Joined(const T& own, const T& inFile) const
    {
        const bool bothChanged = m_known && own != m_known->own;
        return bothChanged && m_rules.merge ? m_rules.merge(m_known->inFile, own, inFile) : inFile;
    }

    // False when the file knows the value already.
    bool WriteNews(const IDataReader& reader, IDataWriter& writer, const QString& key) override
    {
        if (m_known && Get() == m_known->own)
            return false;
        if (m_known && m_rules.merge && Store(Joined(Get(), ReadFile(reader, key, Get()))))
            Announce();
        Write(writer, key);
        return true;
    }
    void Remember(const IDataReader& reader, const QString& key) override
    {
        const T own = Get();
        m_known = {ReadFile(reader, key, own), own};
    }
    void Write(IDataWriter& writer, const QString& key) const override
    {
        if (m_rules.write)
            m_rules.write(writer, key, Get());
        else if constexpr (HasUsualForm<T>)
            WriteConfigValue(writer, key, Get());
    }
    bool Store(T value)
    {
        const std::lock_guard lock(m_mutex);
        if (value == m_value)
            return false;
        std::swap(m_value, value);
        return true;
    }

    const ConfigRules<T> m_rules;
    const T m_default;
    mutable std::mutex m_mutex;
    T m_value = {};
    T m_kept = {};
    std::optional<Known> m_known; // in a new object, its first value stands for that of the file
};
