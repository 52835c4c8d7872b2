#pragma once

#include "frame/config/ConfigBase.h"

// How lines and texts of measurements look, for all of them.
class TMeasureobjectsConfig : public TConfigBase
{
public:
    TMeasureobjectsConfig();

    ConfigValue<QString> FontName{this, "Measureobjects", "FontName", QStringLiteral("Arial")};
    ConfigValue<int> FontSize{this, "Measureobjects", "FontSize", 10, {.limit = Clamp(6, 72)}}; // points
    ConfigValue<QColor> FontColor{this, "Measureobjects", "FontColor", QColor(153, 249, 47)};
    // In pixels; 0 is drawn like 1
    ConfigValue<int> LinePenWidth{this, "Measureobjects", "LinePenWidth", 1, {.limit = Clamp(0, 20)}};
    ConfigValue<QColor> LinePenColor{this, "Measureobjects", "LinePenColor", QColor(153, 249, 47)};
};

TMeasureobjectsConfig& MeasureobjectsConfig();
