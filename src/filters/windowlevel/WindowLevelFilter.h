// Makes the display bitmap of grey images.
#pragma once

#include "filters/framework/Filter.h"
#include "filters/interaction/PointerWrap.h"
#include "filters/interaction/RefreshTimer.h"
#include "filters/interaction/ToolCursors.h"
#include "filters/windowlevel/WindowLevelSetting.h"

#include <QElapsedTimer>

// Maps 16-bit values to grey levels by the view's window, curve or table. Dragging with the left button
// changes the window (sideways) and its centre (up and down).
class TWindowLevelFilter : public TUIFilter
{
public:
    TWindowLevelFilter();

    std::shared_ptr<IFilterSetting> CreateFilterSetting() override;
    bool CanHandle(IViewItem& view) const override; // images with one sample a pixel
    bool ApplyFilter(
        IViewItem* view, IImgBuffer* source, IImgBuffer& destination, IFilterSetting* setting) override;

    // Chooses the window that shows all values of the frame, or the stored values of the range. The views of
    // the chosen scope follow when wanted. Any thread.
    void AutoWindow(IViewItem& view, SettingScope scope);
    void SetWindowFromRange(IViewItem& view, PixelRange range, SettingScope scope);

    void MouseDown(IViewPort& viewPort, const MouseInput& input) override;
    void MouseMove(IViewPort& viewPort, const MouseInput& input) override;
    void MouseUp(IViewPort& viewPort, const MouseInput& input) override;

private:
    struct Drag
    {
        std::shared_ptr<TWindowLevelFS> setting;
        WindowLevelValues start;
        QPoint startPoint;
        PointerWrap wrap;
        QElapsedTimer sinceLastChange;
    };

    WindowLevelValues ChooseValues(IViewItem& view, const TWindowLevelFS& setting);
    void ChangeWindow(IViewPort& viewPort, QPoint position);
    void EndDrag();

    std::optional<Drag> m_drag;
    TCursorSaver m_cursor;
    TRefreshTimer m_refresh;
};

// Raises when it isn't registered.
std::shared_ptr<TWindowLevelFilter> GetWindowLevelFilter();
