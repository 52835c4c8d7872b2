/*
 * Tracks which filter settings the rendered buffers of a view already contain, and from which
 * stage rendering has to start again. PutSetting stores a setting at its filter's number.
 * BeginStage hands out the settings that run and notes the stage that will hold their work, and
 * MarkApplied records the change count that was reached. PendingCategories compares these records
 * with the settings, and FirstPendingIndex turns the result into changed buffers and a start
 * index. The mutex guards the slots and the switch flag, and the private helpers Runs and RunsIn
 * expect their caller to hold it.
 */
#include "filters/framework/FilterSettingsList.h"

#include <algorithm>

TFilterSettingsList::TFilterSettingsList(std::shared_ptr<const TFilterCategoryMap> map)
    : m_map(std::move(map))
{
}

TFilterSettingsList::TFilterSettingsList(const TFilterSettingsList& other)
    : m_map(other.m_map)
{
    // The other list may be in use by its rendering thread, so its slots and flag are copied under
    // its own lock.
    const std::lock_guard lock(other.m_mutex);
    m_slots = other.m_slots;
    m_ignoresSwitches = other.m_ignoresSwitches;
}

bool TFilterSettingsList::Runs(const Slot& slot) const
{
    return slot.setting && slot.setting->GetActive()
        && (m_ignoresSwitches || slot.setting->GetFilter().GetEnabled());
}

bool TFilterSettingsList::RunsIn(std::string_view category, const Slot& slot) const
{
    return Runs(slot) && slot.setting->GetFilter().GetCategoryID() == category;
}

bool TFilterSettingsList::Runs(std::string_view filterID) const
{
    const std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_slots,
        [&](const Slot& slot) { return Runs(slot) && slot.setting->GetFilter().GetFilterID() == filterID; });
}

void TFilterSettingsList::IgnoreSwitches()
{
    const std::lock_guard lock(m_mutex);
    m_ignoresSwitches = true;
}

std::shared_ptr<IFilterSetting> TFilterSettingsList::FindSetting(std::string_view filterID) const
{
    const std::lock_guard lock(m_mutex);
    for (const Slot& slot : m_slots)
        if (slot.setting && slot.setting->GetFilter().GetFilterID() == filterID)
            return slot.setting;
    return nullptr;
}

void TFilterSettingsList::PutSetting(const std::shared_ptr<IFilterSetting>& setting)
{
    // A null setting, or one whose filter has no number yet, has no slot and is ignored.
    const int id = setting ? setting->GetFilter().GetID() : -1;
    if (id < 0)
        return;
    const std::lock_guard lock(m_mutex);
    if (id >= static_cast<int>(m_slots.size()))
        m_slots.resize(id + 1);
    m_slots[id].setting = setting;
    // With nothing applied, a setting whose change count is 1 or more is pending at once. The
    // stage stays, since its output still holds the work done by the former setting.
    m_slots[id].appliedCount = 0;
}

void TFilterSettingsList::RemoveSetting(std::string_view filterID)
{
    // FindSetting takes the mutex itself, and the mutex isn't recursive, so the lock below must
    // come after this call.
    const auto removed = FindSetting(filterID);
    if (!removed)
        return;
    {
        const std::lock_guard lock(m_mutex);
        for (Slot& slot : m_slots)
            if (slot.setting == removed)
                slot.setting = nullptr;
    }
    // Told after the lock is released, since a listener that asks this list for settings would
    // otherwise block forever.
    removed->GetFilter().SettingChanged(removed);
}

std::vector<std::shared_ptr<IFilterSetting>> TFilterSettingsList::GetSettings() const
{
    std::vector<std::shared_ptr<IFilterSetting>> settings;
    const std::lock_guard lock(m_mutex);
    for (const Slot& slot : m_slots)
        if (slot.setting)
            settings.push_back(slot.setting);
    return settings;
}

void TFilterSettingsList::MarkApplied(const IFilterSetting& setting, int changeCount)
{
    const std::lock_guard lock(m_mutex);
    // The setting may have been replaced while its filter ran.
    const auto slot = std::ranges::find(m_slots, &setting, [](const Slot& s) { return s.setting.get(); });
    if (slot == m_slots.end())
        return;
    // The count never goes back. If 5 was applied while the setting went on to 6, then 5 < 6 keeps
    // it pending.
    slot->appliedCount = std::max(slot->appliedCount, changeCount);
    slot->stage = setting.GetFilter().GetCategoryID();
}

std::vector<std::shared_ptr<IFilterSetting>> TFilterSettingsList::GetActiveSettings(
    std::string_view category) const
{
    std::vector<std::shared_ptr<IFilterSetting>> settings;
    const std::lock_guard lock(m_mutex);
    for (const Slot& slot : m_slots)
        if (RunsIn(category, slot))
            settings.push_back(slot.setting);
    return settings;
}

std::vector<std::shared_ptr<IFilterSetting>> TFilterSettingsList::BeginStage(std::string_view category)
{
    std::vector<std::shared_ptr<IFilterSetting>> settings;
    const std::lock_guard lock(m_mutex);
    for (Slot& slot : m_slots) {
        if (RunsIn(category, slot)) {
            settings.push_back(slot.setting);
            slot.stage = category;
        } else if (slot.stage == category) {
            slot.stage = {};
            slot.appliedCount = -1; // a filter that is switched on again has work, though nothing changed
        }
    }
    return settings;
}

std::vector<std::string_view> TFilterSettingsList::PendingCategories() const
{
    std::vector<std::string_view> categories;
    const std::lock_guard lock(m_mutex);
    for (const Slot& slot : m_slots) {
        // Removed settings count here too: RemoveSetting leaves the slot's stage, so a null
        // setting with a stage still asks for that stage to be rendered without it.
        if (!Runs(slot)) {
            if (!slot.stage.empty())
                categories.push_back(slot.stage); // the filter was switched off since
        } else if (slot.appliedCount < slot.setting->GetChangeCount()) {
            categories.push_back(slot.setting->GetFilter().GetCategoryID());
        }
    }
    return categories;
}

int TFilterSettingsList::FirstPendingIndex()
{
    for (const std::string_view category : PendingCategories()) {
        const auto buffer = m_map->FindDestination(category);
        if (!buffer)
            continue;
        // From here on the buffer itself remembers that it is out of date, so the loop below finds
        // it along with buffers that were changed elsewhere.
        buffer->IncChangeCount();
        if (buffer->GetKind() == bufferkind::Raw)
            buffer->Invalidate(); // enhancement starts from the frame's own pixels
    }
    // The entries are in running order, so the first changed buffer gives the earliest stage. When
    // several stages write the same kind of buffer, the first of them is returned.
    for (const auto& entry : m_map->Entries())
        if (!entry.destination->IsUnchanged())
            return m_map->IndexOfLinkedCategory(entry.destination->GetKind());
    return -1;
}

bool TFilterSettingsList::HasPendingWork() const
{
    // Asks the same question as FirstPendingIndex but leaves the buffers untouched.
    return std::ranges::any_of(PendingCategories(),
               [&](auto category) { return m_map->FindDestination(category) != nullptr; })
        || std::ranges::any_of(
            m_map->Entries(), [](const auto& entry) { return !entry.destination->IsUnchanged(); });
}
