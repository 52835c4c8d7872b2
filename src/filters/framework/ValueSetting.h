// Settings that are nothing but some values.
#pragma once

#include "filters/framework/Filter.h"
#include "filters/framework/FilterSetting.h"
#include "interfaces/ViewItem.h"
#include "platform/Exception.h"

// Values is a plain struct with the class name of the setting in kSettingName. Filters take one copy of it
// for a whole rendering; changes are made by EditValues.
template <class Values> class TValueSetting : public TFilterSetting
{
public:
    using TFilterSetting::TFilterSetting;

    Values GetValues() const
    {
        const ReadGuard guard(GetSync());
        return m_values;
    }
    void SetValues(const Values& values)
    {
        const WriteGuard guard(GetSync());
        m_values = values;
    }

    void Assign(const IFilterSetting& source) override
    {
        const auto* other = dynamic_cast<const TValueSetting*>(&source);
        if (!other)
            throw Exception(QLatin1String(Values::kSettingName) + QStringLiteral(".Assign cannot assign FS"));
        SetValues(other->GetValues());
        TFilterSetting::Assign(source);
    }

private:
    Values m_values;
};

// Changes a setting as EditSetting does. After an exception it has its old values.
template <class Values, class Change>
void EditValues(TValueSetting<Values>& setting, IViewItem* view, Change change)
{
    EditSetting(setting, view, [&](TValueSetting<Values>& edited) {
        Values values = edited.GetValues();
        change(values);
        edited.SetValues(values);
    });
}

enum class SettingScope
{
    View,  // this view alone
    Chosen // all views of the scope that the user chose
};

// Where a change in this viewport belongs: in a viewer window to the scope that the user chose, while a
// preview changes nothing but itself.
inline SettingScope ScopeOf(const IViewPort& viewPort)
{
    return viewPort.IsSeriesAreaConnected() ? SettingScope::Chosen : SettingScope::View;
}

// Gives the view a changed copy of its setting, so that views which shared the old one keep it unless they
// are in the scope.
template <class Setting, class Change>
std::shared_ptr<Setting> ReplaceSetting(TFilter& filter, IViewItem& view, SettingScope scope, Change change)
{
    const auto current = view.FindFilterSetting(filter.GetFilterID());
    const auto changed = std::dynamic_pointer_cast<Setting>(filter.CreateFilterSetting());
    if (current)
        changed->Assign(*current);
    if (scope == SettingScope::View)
        view.GetFilterSettings().PutSetting(changed);
    EditValues(*changed, scope == SettingScope::Chosen ? &view : nullptr, change);
    return changed;
}
