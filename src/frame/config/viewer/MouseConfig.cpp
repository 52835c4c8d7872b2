/*
 * Maps mouse buttons to tool names, both the configured ones and the usual ones.
 */
#include "frame/config/viewer/MouseConfig.h"

#include "platform/DataFolder.h"

TMouseConfig::TMouseConfig()
    : TConfigBase(kGlobalDataIni)
{
}

// Somebody may have written it in small letters.
ConfigRules<QString> TMouseConfig::ToolName()
{
    // Upper case matches the spelling of the names in mousetool.
    return {.notice = "", .limit = [](const QString& name) { return name.toUpper(); }};
}

ConfigValue<QString>& TMouseConfig::ValueOf(Qt::MouseButton button)
{
    // Returns the member itself, so callers can assign to it. Buttons other than left and right
    // get Middle, as in UsualToolOf.
    return button == Qt::LeftButton ? Left : button == Qt::RightButton ? Right : Middle;
}

QLatin1String TMouseConfig::UsualToolOf(Qt::MouseButton button)
{
    return button == Qt::LeftButton ? mousetool::Pan
        : button == Qt::RightButton ? mousetool::Zoom
                                    : mousetool::WindowLevel;
}

TMouseConfig& MouseConfig()
{
    return Config<TMouseConfig>();
}
