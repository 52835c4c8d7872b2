// Lets a change of one view reach the others that belong to it.
#pragma once

#include "interfaces/Filter.h"

class TScopeService : public IScopeService
{
public:
    QString GetServiceName() const override { return QStringLiteral("Scope Service"); }

    ViewScope GetScope() const override { return m_scope; }
    void SetScope(ViewScope scope) override { m_scope = scope; }
    void ApplyToScope(IViewItem& view, const std::shared_ptr<IFilterSetting>& setting) override;

private:
    ViewScope m_scope = ViewScope::Instance;
};
