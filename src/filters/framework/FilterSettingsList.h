// The filter settings of one view.
#pragma once

#include "filters/framework/FilterCategoryMap.h"
#include "interfaces/Filter.h"

#include <mutex>

// Has one slot for each filter, by the filter's number, and knows which settings changed since they were
// applied. Used by the main thread and by the thread that renders the view.
class TFilterSettingsList : public IFilterSettingsList
{
public:
    explicit TFilterSettingsList(std::shared_ptr<const TFilterCategoryMap> map);
    // Shares the settings, and knows what of them was applied.
    TFilterSettingsList(const TFilterSettingsList& other);

    std::shared_ptr<IFilterSetting> FindSetting(std::string_view filterID) const override;
    void PutSetting(const std::shared_ptr<IFilterSetting>& setting) override;
    void RemoveSetting(std::string_view filterID) override;
    std::vector<std::shared_ptr<IFilterSetting>> GetSettings() const override;
    bool Runs(std::string_view filterID) const override;
    void IgnoreSwitches() override;
    void MarkApplied(const IFilterSetting& setting, int changeCount) override;

    // The settings by which the filters of a stage run: active ones of filters that are enabled.
    std::vector<std::shared_ptr<IFilterSetting>> GetActiveSettings(std::string_view category) const;
    // The same, for whoever runs the stage now: a filter that is switched off afterwards leaves the output of
    // the stage out of date.
    std::vector<std::shared_ptr<IFilterSetting>> BeginStage(std::string_view category);

    // Marks the buffers that changed settings write as changed, and gives the stage of the category map from
    // which the view must be rendered; -1 when all is up to date.
    int FirstPendingIndex();
    bool HasPendingWork() const;

private:
    struct Slot
    {
        std::shared_ptr<IFilterSetting> setting;
        int appliedCount = 0;
        std::string_view stage = {}; // whose output holds the filter's work; empty: none does
    };

    bool Runs(const Slot& slot) const;
    bool RunsIn(std::string_view category, const Slot& slot) const;
    std::vector<std::string_view> PendingCategories() const;

    const std::shared_ptr<const TFilterCategoryMap> m_map;
    mutable std::mutex m_mutex;
    std::vector<Slot> m_slots;
    bool m_ignoresSwitches = false;
};
