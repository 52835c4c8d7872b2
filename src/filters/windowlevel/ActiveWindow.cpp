#include "filters/windowlevel/ActiveWindow.h"

#include "filters/windowlevel/WindowLevelFilter.h"
#include "frame/services/ServiceAccessors.h"

std::shared_ptr<TWindowLevelFS> FindWindowLevel(const std::shared_ptr<IViewItem>& view)
{
    return view ? std::dynamic_pointer_cast<TWindowLevelFS>(view->FindFilterSetting(filterid::WindowLevel))
                : nullptr;
}

void ChangeActiveWindow(const std::function<void(WindowLevelValues&)>& change)
{
    const auto view = GetGUIManager()->GetActiveViewItem();
    if (FindWindowLevel(view))
        ReplaceSetting<TWindowLevelFS>(*GetWindowLevelFilter(), *view, SettingScope::Chosen, change);
}

void ShowWindow(WindowLevelValues& values, const GreyWindow& window)
{
    values.window = window.width;
    values.level = window.centre;
}
