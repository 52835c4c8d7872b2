// Which buffers the stages of a view's filter chain read and write.
#pragma once

#include "interfaces/Buffers.h"

#include <vector>

// The stages in the order in which they run. A view fills its map once, before anyone else sees it.
class TFilterCategoryMap
{
public:
    struct Entry
    {
        std::string_view category;           // one of filtercategory
        std::shared_ptr<IDualBuffer> source; // null: fetches pixels from outside the chain
        std::shared_ptr<IDualBuffer> destination;
    };

    void AddCategory(std::string_view category, std::shared_ptr<IDualBuffer> source,
        std::shared_ptr<IDualBuffer> destination);

    int GetCount() const { return static_cast<int>(m_entries.size()); }
    const Entry& operator[](int index) const { return m_entries.at(index); }
    const std::vector<Entry>& Entries() const { return m_entries; }

    // The first stage of that category, and the first that writes a buffer of that kind; -1 when there is
    // none.
    int IndexOfCategory(std::string_view category) const;
    int IndexOfLinkedCategory(std::string_view bufferKind) const;

    // What the category writes; null when it isn't in the map.
    std::shared_ptr<IDualBuffer> FindDestination(std::string_view category) const;

private:
    std::vector<Entry> m_entries;
};
