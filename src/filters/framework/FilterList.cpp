/*
 * Takes the filters from the plug-in registry and gives each unnumbered one its place as its
 * number.
 */
#include "filters/framework/FilterList.h"

#include "foundation/services/PluginServices.h"

#include <algorithm>

void TFilterList::Rebuild()
{
    m_filters = TPluginServices::Instance().All<IFilter>();
    for (int i = 0; i < GetCount(); ++i)
        m_filters[i]->SetID(i);
}

std::shared_ptr<TFilterList> GetFilterList()
{
    return RequireService<TFilterList>("TFilterList");
}
