// The process-wide registry by which rooms find each other's services.
#pragma once

#include "interfaces/RegisteredInterface.h"
#include "platform/Exception.h"

#include <QLibrary>

#include <memory>
#include <string_view>
#include <vector>

// A service is registered under an interface, named by the interface's IID (its GUID as text). Several
// services may stand under one IID; they keep their order and a plain lookup gives the first.
//
// Start-up registers everything in the main thread. After that the set stays as it is until Shutdown, so
// lookups need no lock and may come from any thread.
class TPluginServices
{
public:
    static TPluginServices& Instance();

    template <class I> void Register(const std::shared_ptr<I>& service)
    {
        if (service)
            Add(I::IID, Supports<IRegisteredInterface>(service), service);
    }

    template <class I> void Unregister(const std::shared_ptr<I>& service)
    {
        Remove(I::IID, Supports<IRegisteredInterface>(service));
    }

    // The first service registered under the interface, or null.
    template <class I> std::shared_ptr<I> Find() const
    {
        const Collection* collection = CollectionOf(I::IID);
        return collection ? std::static_pointer_cast<I>(collection->items.front().typed) : nullptr;
    }

    // Every service registered under the interface, in order.
    template <class I> std::vector<std::shared_ptr<I>> All() const
    {
        std::vector<std::shared_ptr<I>> result;
        if (const Collection* collection = CollectionOf(I::IID))
            for (const Item& item : collection->items)
                result.push_back(std::static_pointer_cast<I>(item.typed));
        return result;
    }

    // The first service of any kind that supports the interface.
    template <class I> std::shared_ptr<I> FindService() const
    {
        for (const Collection& collection : m_collections)
            for (const Item& item : collection.items)
                if (auto found = Supports<I>(item.service))
                    return found;
        return nullptr;
    }

    // Every registered service once for each registration, in the order in which their interfaces were first
    // used.
    std::vector<std::shared_ptr<IRegisteredInterface>> AllServices() const;

    // A loaded module whose services are in the registry. Shutdown unloads it after the last of them is gone.
    void AddLibrary(std::unique_ptr<QLibrary> library);

    void InitializeAll();
    void FinalizeAll();

    // Finalises the services, lets the modules release their instances, drops every service, unloads the
    // modules. May be called twice; afterwards the registry is empty and can be filled again.
    void Shutdown();

private:
    struct Item
    {
        std::shared_ptr<IRegisteredInterface> service;
        std::shared_ptr<void> typed; // the same object, as a pointer to the collection's interface
    };
    struct Collection
    {
        std::string_view iid;
        std::vector<Item> items; // never empty
    };

    void Add(
        std::string_view iid, std::shared_ptr<IRegisteredInterface> service, std::shared_ptr<void> typed);
    void Remove(std::string_view iid, const std::shared_ptr<IRegisteredInterface>& service);
    const Collection* CollectionOf(std::string_view iid) const;

    std::vector<Collection> m_collections;
    std::vector<std::unique_ptr<QLibrary>> m_libraries;
    bool m_finalized = false;
};

template <class I> std::shared_ptr<I> FindService()
{
    return TPluginServices::Instance().Find<I>();
}

// As FindService, but a missing service raises "<name> not registered.".
template <class I> std::shared_ptr<I> RequireService(const char* name)
{
    auto service = FindService<I>();
    if (!service)
        throw Exception(QString::fromLatin1(name) + QStringLiteral(" not registered."));
    return service;
}
