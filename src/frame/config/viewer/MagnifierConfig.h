#pragma once

#include "foundation/frames/Resampling.h"
#include "frame/config/ConfigBase.h"
#include "platform/DataFolder.h"

// The magnifier under the mouse.
class TMagnifierConfig : public TConfigBase
{
public:
    TMagnifierConfig()
        : TConfigBase(kDisplayIni)
    {
    }

    ConfigValue<int> Width{this, "Magnifier", "Width", 200, {.limit = Clamp(50, 400)}}; // pixels
    ConfigValue<int> Height{this, "Magnifier", "Height", 200, {.limit = Clamp(50, 400)}};
    ConfigValue<double> Zoom{this, "Magnifier", "Zoom", 2, {.limit = Clamp(0.1, 64.0)}};
    ConfigValue<Interpolation> Quality{this, "Magnifier", "Quality", Interpolation::Bilinear,
        {.limit = Clamp(Interpolation::Nearest, Interpolation::Bicubic)}};

    // Nothing here reads this: it is kept for the files of older installations.
    ConfigValue<int> Value{this, "Magnifier", "Value", 4, {.flags = NotWritten, .limit = Clamp(0, 10)}};
};

inline TMagnifierConfig& MagnifierConfig()
{
    return Config<TMagnifierConfig>();
}
