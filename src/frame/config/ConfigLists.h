// Lists whose entries are stored as groups of numbered keys: "SCP#1.Node", "SCP#1.Port", "SCP#2.Node", ...
#pragma once

#include "foundation/ini/Serializer.h"
#include "frame/config/ConfigValue.h"

#include <map>
#include <set>
#include <vector>

template <class T> struct NumberedKeys
{
    QString prefix; // "SCP#"
    int first = 1;
    int digits = 1; // written with zeros in front up to this length; any length is read

    // Reads the entry whose keys begin with "SCP#3"; nothing when something is missing. The file keeps such
    // an entry, and its number.
    std::function<std::optional<T>(const IDataReader&, const QString& key)> read;
    std::function<void(IDataWriter&, const QString& key, const T&)> write;
    // Called for each entry of the file after a load.
    std::function<void(const IDataReader&, const QString& key, const std::optional<T>&)> loaded = {};
    // The name by which an entry is known again after somebody has changed it.
    std::function<QString(const T&)> name = {};
    // Gives an entry another name, in lists where each has a name of its own.
    std::function<void(T&, const QString& name)> rename = {};
};

// The name, or "Name(2)", "Name(3)" ... when it is taken.
QString UniqueName(const QString& name, const std::function<bool(const QString&)>& isTaken);

// The numbers present in the current section, each with its key as the file spells it: 3 -> "SCP#03".
std::map<int, QString> FindNumberedKeys(const IDataReader& file, const QString& prefix);
QString NumberedKey(const QString& prefix, int number, int digits = 1);
// The lines of the entry with that number, ".Node=...", however the file spells the number.
QStringList ReadNumberedLines(const IDataReader& file, const QString& prefix, int number);
// Deletes all keys of the entry with that number, however the file spells it.
void DeleteNumberedKeys(IDataWriter& file, const QString& prefix, int number);

template <class T> std::vector<T> ReadNumberedList(const IDataReader& file, const NumberedKeys<T>& keys)
{
    std::vector<T> list;
    for (const auto& [number, key] : FindNumberedKeys(file, keys.prefix)) {
        if (const std::optional<T> entry = keys.read(file, key))
            list.push_back(*entry);
    }
    return list;
}

template <class T> bool HaveNames(const std::vector<T>& list, const std::function<QString(const T&)>& name)
{
    std::set<QString> names;
    for (const T& entry : list)
        names.insert(name(entry));
    return names.size() == list.size() && !names.contains(QString());
}

// The own list with what others have changed, added and removed in the file meanwhile. New entries come
// behind those that they follow there. Of an entry that was changed on both sides the own one holds. When
// entries have no names, or not each its own, a changed one is a new one: then it is there twice, and the
// user drops one. Two new ones may have the same name by chance, as the one that a dialog proposes: the own
// one gets another, if the function to rename it is given.
template <class T>
std::vector<T> MergeLists(const std::vector<T>& before, const std::vector<T>& own, const std::vector<T>& file,
    const std::function<QString(const T&)>& name = {},
    const std::function<void(T&, const QString& name)>& rename = {})
{
    const bool byName = name && HaveNames(before, name) && HaveNames(own, name) && HaveNames(file, name);
    const auto find = [&](const std::vector<T>& list, const T& entry) {
        return std::ranges::find_if(
            list, [&](const T& other) { return byName ? name(other) == name(entry) : other == entry; });
    };
    std::vector<T> merged;
    for (const T& entry : own) {
        const auto former = find(before, entry);
        const auto stored = find(file, entry);
        if (former == before.end() || !(*former == entry))
            merged.push_back(entry);
        else if (stored != file.end())
            merged.push_back(*stored);
    }
    auto place = merged.cbegin();
    for (const T& entry : file) {
        const bool isNew = find(before, entry) == before.end();
        const auto found = isNew ? std::ranges::find(merged, entry) : find(merged, entry);
        if (found != merged.end())
            place = found + 1;
        else if (isNew)
            place = merged.insert(place, entry) + 1;
    }
    if (byName && rename)
        for (T& entry : merged)
            if (std::ranges::find(file, entry) == file.end())
                rename(entry, UniqueName(name(entry), [&](const QString& candidate) {
                    return std::ranges::any_of(
                        merged, [&](const T& other) { return &other != &entry && name(other) == candidate; });
                }));
    return merged;
}

// Stores a list, but touches only what has changed: an entry that stays the same, also at another place,
// keeps the keys that only other programs know. An entry that couldn't be read back is left out.
template <class T>
void WriteNumberedList(IDataWriter& file, const NumberedKeys<T>& keys, const std::vector<T>& list)
{
    struct Stored
    {
        QString key;
        std::optional<T> entry;
        QStringList lines;
    };
    const IDataReader& reader = file.GetSerializer().GetReader();
    std::map<int, Stored> stored;
    for (const auto& [number, key] : FindNumberedKeys(reader, keys.prefix))
        stored[number] = {key, keys.read(reader, key), ReadNumberedLines(reader, keys.prefix, number)};
    const auto before = stored;
    const auto bringLines = [&](const T& entry, const QString& key) {
        for (const auto& [number, old] : before)
            if (old.entry == entry) {
                for (const QString& line : old.lines)
                    file.WriteString(key + line.section(u'=', 0, 0), line.section(u'=', 1));
                return;
            }
    };
    const auto isUnreadable = [&](int number) { return stored.contains(number) && !stored[number].entry; };

    int number = keys.first;
    for (const T& entry : list) {
        while (isUnreadable(number))
            ++number;
        const QString key = NumberedKey(keys.prefix, number, keys.digits);
        const auto old = stored.extract(number);
        if (!old || old.mapped().entry != entry || old.mapped().key != key) {
            DeleteNumberedKeys(file, keys.prefix, number);
            bringLines(entry, key);
            keys.write(file, key, entry);
            if (!keys.read(reader, key)) {
                DeleteNumberedKeys(file, keys.prefix, number);
                continue;
            }
        }
        ++number;
    }
    for (const auto& [rest, old] : stored)
        if (old.entry)
            DeleteNumberedKeys(file, keys.prefix, rest);
}

// The rules of a value that is such a list.
template <class T>
ConfigRules<std::vector<T>> Numbered(const char* notice, const NumberedKeys<T>& keys, unsigned flags = 0)
{
    return {.flags = flags,
        .notice = notice,
        .read = [keys](const IDataReader& file, const QString&,
                    const std::vector<T>&) { return ReadNumberedList(file, keys); },
        .write = [keys](IDataWriter& file, const QString&,
                     const std::vector<T>& list) { WriteNumberedList(file, keys, list); },
        .merge = [name = keys.name, rename = keys.rename](const std::vector<T>& before,
                     const std::vector<T>& own,
                     const std::vector<T>& file) { return MergeLists(before, own, file, name, rename); },
        .loaded =
            [keys](const IDataReader& file) {
                if (keys.loaded)
                    for (const auto& [number, key] : FindNumberedKeys(file, keys.prefix))
                        keys.loaded(file, key, keys.read(file, key));
            }};
}

// The rules of a value that is the "name=value" lines of its section, maintained in the file only.
ConfigRules<QStringList> SectionLines();

// The items of a text such as `CT, "OT MR"`. Blanks part them too, unless they stand in quotes.
QStringList SplitDelimitedText(const QString& text, QChar delimiter);
