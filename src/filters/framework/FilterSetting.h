// The base class of all filter settings.
#pragma once

#include "interfaces/Filter.h"

#include <atomic>

// While it lives, what this thread changes in settings is not the user's doing.
class AutomaticChanges
{
public:
    AutomaticChanges() { ++m_depth; }
    ~AutomaticChanges() { --m_depth; }
    AutomaticChanges(const AutomaticChanges&) = delete;
    AutomaticChanges& operator=(const AutomaticChanges&) = delete;

    static bool AreMade() { return m_depth > 0; }

private:
    static inline thread_local int m_depth = 0;
};

// Concrete settings add their values and override Reset and Assign, which call those of this class last.
class TFilterSetting : public IFilterSetting, public std::enable_shared_from_this<TFilterSetting>
{
public:
    explicit TFilterSetting(std::shared_ptr<IFilter> filter)
        : m_filter(std::move(filter))
    {
    }

    IFilter& GetFilter() const override { return *m_filter; }
    TMultiReadExclusiveWriteSync& GetSync() const override { return m_sync; }

    bool GetActive() const override { return m_active; }
    void SetActive(bool active) override;

    void Changed(IViewItem* view) override;
    int GetChangeCount() const override { return m_changeCount; }
    int GetUserRevision() const override { return m_userRevision; }
    int GetStoredRevision() const override { return m_storedRevision; }
    void MarkAsStored() override { m_storedRevision = m_userRevision.load(); }

    void Reset(IViewItem& view) override;
    bool IsInitialized() const override { return m_initialized; }

    std::shared_ptr<IFilterSetting> Clone() const override;
    void Assign(const IFilterSetting& source) override;

private:
    void CountChange();

    const std::shared_ptr<IFilter> m_filter;
    mutable TMultiReadExclusiveWriteSync m_sync;
    std::atomic<bool> m_active = true;
    std::atomic<bool> m_initialized = false;
    std::atomic<int> m_changeCount = 0;
    std::atomic<int> m_userRevision = 0;
    std::atomic<int> m_storedRevision = 0;
};
