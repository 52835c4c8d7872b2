// The services that every room above needs. Each raises "... not registered." when it is missing.
#pragma once

#include "foundation/services/PluginServices.h"
#include "interfaces/Application.h"
#include "interfaces/Buffers.h"
#include "interfaces/DataBase.h"
#include "interfaces/Filter.h"
#include "interfaces/GUIManager.h"
#include "interfaces/Viewer.h"

inline std::shared_ptr<IApplication> GetApplication()
{
    return RequireService<IApplication>("IApplication");
}

inline std::shared_ptr<IGUIManager> GetGUIManager()
{
    return RequireService<IGUIManager>("IGUIManager");
}

inline std::shared_ptr<IViewerWindows> GetViewerWindows()
{
    return RequireService<IViewerWindows>("IViewerWindows");
}

inline std::shared_ptr<IBufferAllocator> GetBufferAllocator()
{
    return RequireService<IBufferAllocator>("IBufferAllocator");
}

// The image store.
inline std::shared_ptr<IDataBase> GetDataBase()
{
    return RequireService<IDataBase>("IDataBase");
}

// The first registered filter that offers the interface, or null.
template <class I> std::shared_ptr<I> FindFilter()
{
    for (const auto& filter : TPluginServices::Instance().All<IFilter>())
        if (auto found = Supports<I>(filter))
            return found;
    return nullptr;
}

// Null when it isn't registered.
inline std::shared_ptr<IFilter> FindFilter(std::string_view filterID)
{
    const auto filters = TPluginServices::Instance().All<IFilter>();
    const auto found = std::ranges::find(filters, filterID, &IFilter::GetFilterID);
    return found == filters.end() ? nullptr : *found;
}

template <class I> std::shared_ptr<I> RequireFilter(const char* name)
{
    auto filter = FindFilter<I>();
    if (!filter)
        throw Exception(QString::fromLatin1(name) + QStringLiteral(" not registered."));
    return filter;
}
