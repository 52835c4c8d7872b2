// The base classes of all filters.
#pragma once

#include "interfaces/Filter.h"

#include <atomic>

// A filter lives in a shared pointer from start-up to shut-down. Concrete filters override what differs; this
// one works on every view and draws nothing.
class TFilter : public IFilter, public std::enable_shared_from_this<TFilter>
{
public:
    TFilter(std::string_view filterID, std::string_view categoryID, const QString& serviceName);

    QString GetServiceName() const override { return m_serviceName; }
    std::string_view GetFilterID() const override { return m_filterID; }
    std::string_view GetCategoryID() const override { return m_categoryID; }

    int GetID() const override { return m_id; }
    void SetID(int id) override;

    bool GetEnabled() const override { return m_enabled; }
    bool SetEnabled(bool enabled) override;
    bool GetActive() const override { return m_active; }
    void SetActive(bool active) override;

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;

    std::shared_ptr<IFilterSetting> StartSetting(IViewItem& view) override;

    bool CanHandle(IViewItem&) const override { return true; }
    bool IsApplicable(IViewPort&, const MouseInput&) const override { return GetActive(); }
    bool ApplyFilter(IViewItem*, IImgBuffer*, IImgBuffer&, IFilterSetting*) override { return false; }

    Subscription AddListener(IFilterEvents* listener) override { return m_listeners.Add(listener); }
    void SettingChanged(const std::shared_ptr<IFilterSetting>& setting) override;

protected:
    // Called when the filter becomes the tool that input goes to, and when it is that no longer.
    virtual void Activate() { }
    virtual void Deactivate() { }

private:
    const std::string_view m_filterID;
    const std::string_view m_categoryID;
    const QString m_serviceName;
    std::atomic<int> m_id = -1;
    std::atomic<bool> m_enabled = true;
    std::atomic<bool> m_active = false;
    ObserverList<IFilterEvents> m_listeners;
};
