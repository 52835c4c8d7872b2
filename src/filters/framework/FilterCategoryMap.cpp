/*
 * Records the stages of a filter chain in the order in which they are added and finds them by
 * category or by the kind of buffer they write.
 */
#include "filters/framework/FilterCategoryMap.h"

#include <algorithm>

void TFilterCategoryMap::AddCategory(
    std::string_view category, std::shared_ptr<IDualBuffer> source, std::shared_ptr<IDualBuffer> destination)
{
    // The category is kept as a view, so its text must outlive the map.
    m_entries.push_back({category, std::move(source), std::move(destination)});
}

int TFilterCategoryMap::IndexOfCategory(std::string_view category) const
{
    const auto found = std::ranges::find(m_entries, category, &Entry::category);
    return found == m_entries.end() ? -1 : static_cast<int>(found - m_entries.begin());
}

int TFilterCategoryMap::IndexOfLinkedCategory(std::string_view bufferKind) const
{
    // Reads the kind from each destination it passes, so unlike the source a destination must not
    // be null.
    const auto found =
        std::ranges::find(m_entries, bufferKind, [](const Entry& e) { return e.destination->GetKind(); });
    return found == m_entries.end() ? -1 : static_cast<int>(found - m_entries.begin());
}

std::shared_ptr<IDualBuffer> TFilterCategoryMap::FindDestination(std::string_view category) const
{
    const int index = IndexOfCategory(category);
    return index < 0 ? nullptr : m_entries[index].destination;
}
