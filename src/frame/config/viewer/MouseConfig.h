#pragma once

#include "frame/config/ConfigBase.h"

enum class MouseTool
{
    WindowLevel = 1,
    Zoom = 2,
    Pan = 3,
    Cursor3D = 4 // of the middle and the right button only
};

// What the mouse buttons do on an image, from the next press on.
class TMouseConfig : public TConfigBase
{
public:
    TMouseConfig();

    ConfigValue<MouseTool> Left{this, "MouseConfiguration", "Left", MouseTool::Pan, ToolNames(true)};
    ConfigValue<MouseTool> Middle{
        this, "MouseConfiguration", "Middle", MouseTool::WindowLevel, ToolNames(false)};
    ConfigValue<MouseTool> Right{this, "MouseConfiguration", "Right", MouseTool::Zoom, ToolNames(false)};

private:
    static ConfigRules<MouseTool> ToolNames(bool isLeft);
};

TMouseConfig& MouseConfig();
