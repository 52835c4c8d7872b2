/*
 * Keeps services in groups by IID, beside the modules they came from. Registration changes the
 * groups, and lookups read them without a lock. Shutdown depends on its order: finalise, release
 * the modules' instances, drop the services, and only then unload the code they may run in.
 */
#include "foundation/services/PluginServices.h"

#include "platform/MainThread.h"

#include <QDebug>

#include <algorithm>

TPluginServices& TPluginServices::Instance()
{
    static TPluginServices registry;
    return registry;
}

// Returns a copy that shares ownership, so callers can loop over it even if a service changes the
// registry meanwhile. A service registered under two IIDs appears twice, and is then initialised
// and finalised twice.
std::vector<std::shared_ptr<IRegisteredInterface>> TPluginServices::AllServices() const
{
    std::vector<std::shared_ptr<IRegisteredInterface>> result;
    for (const Collection& collection : m_collections)
        for (const Item& item : collection.items)
            result.push_back(item.service);
    return result;
}

void TPluginServices::AddLibrary(std::unique_ptr<QLibrary> library)
{
    m_libraries.push_back(std::move(library));
}

void TPluginServices::InitializeAll()
{
    for (const auto& service : AllServices())
        service->Initialize();
}

void TPluginServices::FinalizeAll()
{
    // The flag is set before the loop, so a nested call, or Shutdown after an earlier FinalizeAll,
    // doesn't finalise again.
    if (std::exchange(m_finalized, true))
        return;
    for (const auto& service : AllServices()) {
        try {
            service->Finalize();
        } catch (const std::exception& error) {
            qWarning() << "Finalizing" << service->GetServiceName() << "failed:" << error.what();
        }
    }
}

void TPluginServices::Shutdown()
{
    FinalizeAll();
    for (const auto& library : m_libraries)
        if (auto release = library->resolve("ReleaseInstances"))
            release();

    // Services may look others up while they go, so the last registered go first and the list stays valid.
    while (!m_collections.empty()) {
        // Moved out first, so the services are destroyed at the end of this pass, when the vector
        // no longer holds their group.
        const Collection last = std::move(m_collections.back());
        m_collections.pop_back();
    }

    // Destructors of services may lie in these modules, so no service of the registry may be left
    // when they are unloaded.
    for (const auto& library : m_libraries)
        library->unload();
    m_libraries.clear();
    m_finalized = false;
}

void TPluginServices::Add(
    std::string_view iid, std::shared_ptr<IRegisteredInterface> service, std::shared_ptr<void> typed)
{
    Q_ASSERT_X(IsMainThread(), "TPluginServices", "other threads look services up without a lock");
    if (!service)
        return;
    auto found = std::ranges::find(m_collections, iid, &Collection::iid);
    // Only a view of the IID is stored; its characters have to outlive the group.
    if (found == m_collections.end())
        found = m_collections.insert(found, Collection{iid, {}});
    found->items.push_back({std::move(service), std::move(typed)});
}

void TPluginServices::Remove(std::string_view iid, const std::shared_ptr<IRegisteredInterface>& service)
{
    Q_ASSERT_X(IsMainThread(), "TPluginServices", "other threads look services up without a lock");
    const auto collection = std::ranges::find(m_collections, iid, &Collection::iid);
    if (!service || collection == m_collections.end())
        return;
    const auto item = std::ranges::find(collection->items, service, &Item::service);
    if (item != collection->items.end())
        collection->items.erase(item);
    // An empty group must go, as Find takes the first item without looking whether there is one.
    if (collection->items.empty())
        m_collections.erase(collection);
}

// The pointer holds only until the next Add or Remove, which may move the groups.
const TPluginServices::Collection* TPluginServices::CollectionOf(std::string_view iid) const
{
    const auto found = std::ranges::find(m_collections, iid, &Collection::iid);
    return found == m_collections.end() ? nullptr : &*found;
}
