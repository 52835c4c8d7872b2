// Window and level with the mouse.
#pragma once

#include "filters/interaction/DragTool.h"
#include "filters/windowlevel/WindowLevelSetting.h"

// Sideways the window becomes wider or narrower, up and down its centre moves. The whole series follows.
class TWindowLevelTool : public DragTool
{
public:
    TWindowLevelTool()
        : DragTool(ToolCursor::WindowLevel)
    {
    }

protected:
    bool Begin(const Start& start) override;
    void Move(QPoint position) override;
    void End() override { m_setting = nullptr; }

private:
    QPoint m_pressed;
    double m_speed = 1;   // units a pixel
    double m_highest = 0; // level that a drag can reach
    Rescale m_rescale;
    WindowLevelValues m_start;
    std::shared_ptr<TWindowLevelFS> m_setting;
};
