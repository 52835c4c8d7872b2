/*
 * Finds the window setting of a view and changes that of the active one. Lookups end in null or
 * false when a link is missing; a change is passed on as a function, so that one edit can serve
 * several views.
 */
#include "filters/windowlevel/ActiveWindow.h"

#include "filters/windowlevel/WindowLevelFilter.h"
#include "foundation/dicom/Dataset.h"
#include "frame/services/ServiceAccessors.h"
#include "interfaces/DataItem.h"

std::shared_ptr<TWindowLevelFS> FindWindowLevel(const std::shared_ptr<IViewItem>& view)
{
    return view ? std::dynamic_pointer_cast<TWindowLevelFS>(view->FindFilterSetting(filterid::WindowLevel))
                : nullptr;
}

bool UsesTable(const IViewItem& view)
{
    const auto setting =
        std::dynamic_pointer_cast<TWindowLevelFS>(view.FindFilterSetting(filterid::WindowLevel));
    const auto image = view.GetImageItem();
    const TDataset* dataset = DatasetOf(image.get());
    const TSequence* tables = dataset ? dataset->GetSequence(tag::VOILUTSequence) : nullptr;
    // The setting holds a place in the sequence, -1 for none. Of two tables, 0 and 1 count and 2
    // doesn't.
    const int chosen = setting ? setting->GetValues().voiLut : -1;
    return tables && chosen >= 0 && chosen < tables->GetCount();
}

void ChangeActiveWindow(const std::function<void(WindowLevelValues&)>& change)
{
    const auto view = GetGUIManager()->GetActiveViewItem();
    // A missing view also ends here, so it can be dereferenced below.
    if (FindWindowLevel(view))
        ReplaceSetting<TWindowLevelFS>(*GetWindowLevelFilter(), *view, SettingScope::Chosen, change);
}

void ShowWindow(WindowLevelValues& values, const GreyWindow& window)
{
    values.window = window.width;
    values.level = window.centre;
    values.isForRange = false;
}
