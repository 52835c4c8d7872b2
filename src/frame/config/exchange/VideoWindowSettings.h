/*
 * Remembers the last choices for taking pictures and films, in a section of the file of global
 * data that is named after the window.
 */
#pragma once

#include "frame/config/ConfigBase.h"
#include "platform/DataFolder.h"

// What was chosen last for pictures and films of a camera.
class TVideoWindowSettings : public TConfigBase
{
public:
    TVideoWindowSettings()
        : TConfigBase(kGlobalDataIni)
    {
    }

    // In these switches true stands for what comes before InsteadOf, and false for what follows
    // it.
    ConfigValue<bool> CaptureLocallyInsteadOfUsingSwitch{
        this, "VideoWindowSettings", "CaptureLocallyInsteadOfUsingSwitch", true};
    ConfigValue<QString> ConfigurationName{this, "VideoWindowSettings", "ConfigurationName", {}};
    ConfigValue<bool> ColorImagesInsteadOfGray{this, "VideoWindowSettings", "ColorImagesInsteadOfGray", true};
    ConfigValue<bool> SingleFrameInsteadOfMultiFrame{
        this, "VideoWindowSettings", "SingleFrameInsteadOfMultiFrame", true};
};
