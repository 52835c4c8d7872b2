// All filters of the program.
#pragma once

#include "interfaces/Filter.h"

// The registered filters in the order of their registration, which is their number and their place in the
// settings of every view. Fixed once start-up has registered everything.
class TFilterList : public IRegisteredInterface
{
public:
    static constexpr char IID[] = "{6AE7F030-B05A-4B5D-9B19-95A954C1FDAB}";

    QString GetServiceName() const override { return QStringLiteral("Filter List"); }
    void Initialize() override { Rebuild(); }
    void Finalize() override { m_filters.clear(); }

    // Reads the registry and numbers the filters that have no number yet.
    void Rebuild();

    int GetCount() const { return static_cast<int>(m_filters.size()); }
    const std::vector<std::shared_ptr<IFilter>>& Filters() const { return m_filters; }

private:
    std::vector<std::shared_ptr<IFilter>> m_filters;
};

std::shared_ptr<TFilterList> GetFilterList();
