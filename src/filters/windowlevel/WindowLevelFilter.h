// Makes the display bitmap of grey images.
#pragma once

#include "filters/framework/Filter.h"
#include "filters/windowlevel/WindowLevelSetting.h"

// Maps 16-bit values to grey levels by the view's window, curve or table.
class TWindowLevelFilter : public TFilter
{
public:
    TWindowLevelFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    bool CanHandle(IViewItem& view) const override; // grey images
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;

    // Chooses the window that shows all values of the frame, or the stored values of the range. The views of
    // the chosen scope follow when wanted. Any thread.
    void AutoWindow(IViewItem& view, SettingScope scope);
    void SetWindowFromRange(IViewItem& view, PixelRange range, SettingScope scope);
    // Every image of the scope that the user chose is shown as its own header says.
    void ResetWindow(IViewItem& view);

private:
    WindowLevelValues ChooseValues(IViewItem& view, const TWindowLevelFS& setting);
};

// Raises when it isn't registered.
std::shared_ptr<TWindowLevelFilter> GetWindowLevelFilter();
