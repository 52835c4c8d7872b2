#pragma once

#include "frame/config/ConfigBase.h"

// The tools that more than their own table asks for, by their names in the file.
namespace mousetool {
inline constexpr QLatin1String WindowLevel("WINDOWLEVEL");
inline constexpr QLatin1String Zoom("ZOOM");
inline constexpr QLatin1String Pan("PAN");
inline constexpr QLatin1String Cursor3D("3D-CURSOR");
}

// What the mouse buttons do on an image, from the next press on: the names of tools. The file may name one
// that a button can't have, so TPluginManager::FindMouseTool tells which it is.
class TMouseConfig : public TConfigBase
{
public:
    TMouseConfig();

    ConfigValue<QString> Left{this, "MouseConfiguration", "Left", UsualToolOf(Qt::LeftButton), ToolName()};
    ConfigValue<QString> Middle{
        this, "MouseConfiguration", "Middle", UsualToolOf(Qt::MiddleButton), ToolName()};
    ConfigValue<QString> Right{this, "MouseConfiguration", "Right", UsualToolOf(Qt::RightButton), ToolName()};

    ConfigValue<QString>& ValueOf(Qt::MouseButton button);
    static QLatin1String UsualToolOf(Qt::MouseButton button);

private:
    static ConfigRules<QString> ToolName();
};

TMouseConfig& MouseConfig();
