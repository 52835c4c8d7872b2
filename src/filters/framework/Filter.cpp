/*
 * Keeps a filter's number and its enabled and active states, creates its settings and tells
 * listeners about changes. StartSetting gets a new setting from CreateFilterSetting and lets Reset
 * fill it for the view. News of a change goes through SettingChanged, which brings it to the main
 * thread before listeners hear it.
 */
#include "filters/framework/Filter.h"

#include "filters/framework/FilterSetting.h"
#include "platform/MainThread.h"

// Both IDs are kept as views, so the text behind them must outlive the filter.
TFilter::TFilter(std::string_view filterID, std::string_view categoryID, const QString& serviceName)
    : m_filterID(filterID)
    , m_categoryID(categoryID)
    , m_serviceName(serviceName)
{
}

void TFilter::SetID(int id)
{
    int unset = -1;
    // The exchange succeeds only while the number is -1, so a filter keeps its first number when
    // the list is rebuilt.
    m_id.compare_exchange_strong(unset, id);
}

bool TFilter::SetEnabled(bool enabled)
{
    const bool former = m_enabled.exchange(enabled);
    if (former != enabled)
        SettingChanged(nullptr);
    return former;
}

void TFilter::SetActive(bool active)
{
    if (m_active.exchange(active) == active)
        return;
    if (active)
        Activate();
    else
        Deactivate();
}

std::shared_ptr<IFilterSetting> TFilter::CreateFilterSetting()
{
    return std::make_shared<TFilterSetting>(shared_from_this());
}

std::shared_ptr<IFilterSetting> TFilter::StartSetting(IViewItem& view)
{
    if (!CanHandle(view))
        return nullptr;
    const auto setting = CreateFilterSetting();
    if (m_categoryID == filtercategory::Enhancement)
        setting->SetActive(false); // until the user asks for it
    setting->Reset(view);
    return setting;
}

void TFilter::SettingChanged(const std::shared_ptr<IFilterSetting>& setting)
{
    // The captured shared pointer keeps the filter alive until the notification has run.
    const auto notify = [self = shared_from_this(), setting] {
        self->m_listeners.Notify([&](IFilterEvents& listener) { listener.FilterChanged(setting); });
    };
    if (IsMainThread())
        notify();
    else
        RunInMainThread(notify);
}
