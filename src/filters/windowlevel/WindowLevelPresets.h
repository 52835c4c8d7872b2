// Windows that the user keeps under a name.
#pragma once

#include "frame/config/ConfigBase.h"
#include "interfaces/FrameFacts.h"

// ReadPreset leaves out a preset without a caption or with a width that isn't above 0, so both are
// needed for it to be kept.
struct TPresetItem
{
    QString caption;
    GreyWindow window;

    bool operator==(const TPresetItem&) const = default;
};

class TWindowLevelPresets : public TConfigBase
{
public:
    TWindowLevelPresets();

    ConfigValue<std::vector<TPresetItem>> Presets{this, "WindowLevelPresets", "", {}, PresetKeys()};

private:
    static ConfigRules<std::vector<TPresetItem>> PresetKeys();
};

TWindowLevelPresets& WindowLevelPresets();
