/*
 * Puts edited property values into a new setting for the active view and does nothing when there
 * is none.
 */
#include "filters/framework/PropertiesFilter.h"

#include "foundation/services/PluginServices.h"
#include "interfaces/GUIManager.h"
#include "interfaces/ViewItem.h"

void TPropertiesFilter::PropertiesChanged()
{
    const auto view = RequireService<IGUIManager>("IGUIManager")->GetActiveViewItem();
    if (!view)
        return;
    const auto current = view->FindFilterSetting(GetFilterID());
    const auto changed = CreateFilterSetting();
    EditSetting(*changed, view.get(), [&](IFilterSetting& setting) {
        // Later steps win: first the start values, then the view's current ones, then the edited
        // properties.
        setting.Reset(*view);
        if (current)
            setting.Assign(*current);
        ApplyProperties(setting);
    });
}
