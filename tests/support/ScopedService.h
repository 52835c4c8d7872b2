// A service that is registered while a test runs.
#pragma once

#include "foundation/services/PluginServices.h"

template <class I> class ScopedService
{
public:
    // The service is kept here too, because the destructor needs the same pointer to unregister
    // it.
    explicit ScopedService(std::shared_ptr<I> service)
        : m_service(std::move(service))
    {
        TPluginServices::Instance().Register<I>(m_service);
    }
    ~ScopedService() { TPluginServices::Instance().Unregister<I>(m_service); }
    // A copy would unregister the service while the first object still lives.
    ScopedService(const ScopedService&) = delete;
    ScopedService& operator=(const ScopedService&) = delete;

private:
    std::shared_ptr<I> m_service;
};
