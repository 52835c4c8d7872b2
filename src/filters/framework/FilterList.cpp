#include "filters/framework/FilterList.h"

#include "foundation/services/PluginServices.h"

#include <algorithm>

void TFilterList::Rebuild()
{
    m_filters = TPluginServices::Instance().All<IFilter>();
    for (int i = 0; i < GetCount(); ++i)
        m_filters[i]->SetID(i);
}

std::shared_ptr<IFilter> TFilterList::FindFilter(std::string_view filterID) const
{
    const auto found = std::ranges::find(m_filters, filterID, [](const auto& f) { return f->GetFilterID(); });
    return found == m_filters.end() ? nullptr : *found;
}

std::shared_ptr<TFilterList> GetFilterList()
{
    return RequireService<TFilterList>("TFilterList");
}
