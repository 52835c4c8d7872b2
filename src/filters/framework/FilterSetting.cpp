#include "filters/framework/FilterSetting.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/ViewItem.h"
#include "platform/MainThread.h"

void TFilterSetting::CountChange()
{
    static std::atomic<int> lastRevision = 0;
    if (!AutomaticChanges::AreMade())
        m_userRevision = ++lastRevision;
    ++m_changeCount;
}

void TFilterSetting::SetActive(bool active)
{
    if (m_active.exchange(active) == active)
        return;
    CountChange();
    m_filter->SettingChanged(shared_from_this());
}

void TFilterSetting::Changed(IViewItem* view)
{
    CountChange();
    const auto self = shared_from_this();
    if (view) {
        if (const auto scope = FindService<IScopeService>())
            scope->ApplyToScope(*view, self);
        else
            view->GetFilterSettings().PutSetting(self);
    }
    m_filter->SettingChanged(self);
}

void TFilterSetting::Reset(IViewItem& view)
{
    CountChange();
    view.GetFilterSettings().PutSetting(shared_from_this());
    m_initialized = true;
    // The change is told later, since the caller may hold the lock. Nobody waits for views that aren't shown.
    if (view.GetViewPort())
        RunInMainThread([self = shared_from_this()] { self->m_filter->SettingChanged(self); });
}

std::shared_ptr<IFilterSetting> TFilterSetting::Clone() const
{
    auto copy = m_filter->CreateFilterSetting();
    copy->Assign(*this);
    return copy;
}

void TFilterSetting::Assign(const IFilterSetting& source)
{
    // The count is never lowered: a view that compares it with what it has applied would miss the change.
    int own = m_changeCount;
    while (own < source.GetChangeCount()
        && !m_changeCount.compare_exchange_weak(own, source.GetChangeCount())) { }
    m_initialized = source.IsInitialized();
    m_userRevision = source.GetUserRevision();
    m_storedRevision = source.GetStoredRevision();
}
