#pragma once

#include "frame/config/ConfigBase.h"
#include "frame/config/exchange/ScannerSettings.h"
#include "platform/DataFolder.h"

#include <deque>

// How images are taken over from scanners.
class TScanConfig : public TConfigBase
{
public:
    TScanConfig();

    ConfigValue<int> ScannerType{this, "Settings", "Type", 1, {.limit = Clamp(1, 15)}};
    const ScannerSettings& SettingsOf(int type) const { return m_scanners[type - 1]; }
    ScannerSettings& SettingsOf(int type) { return m_scanners[type - 1]; }

    // The flips and turns that new images need, as a number of an Orientation.
    ConfigValue<int> RotateImage{this, "Settings", "RotateImage", 0, {.limit = Clamp(0, 7)}};
    ConfigValue<bool> InvertImage{this, "Settings", "InvertImage", false}; // some scanners ask for it
    // Pixels below the threshold get the other value. 0: none does.
    ConfigValue<int> LineFilterThreshold{this, "Settings", "LineFilterThreshold", 0};
    ConfigValue<int> LineFilterNewGrayValue{this, "Settings", "LineFilterNewGrayValue", 0};
    // In millimetres: images whose pixels are as small as this are reduced in size. 0: none are.
    ConfigValue<double> Quarter00PixSize{this, "Settings", "Quarter00PixSize", 0, {.limit = AtLeast(0.0)}};
    ConfigValue<double> Quarter01PixSize{this, "Settings", "Quarter01PixSize", 0, {.limit = AtLeast(0.0)}};
    // The window of new images leaves out values that are rarer than this part of the pixels.
    ConfigValue<int> WindowLevelValue{this, "Settings", "WindowLevelValue", 1000};

    // What the makers' programs left is kept in numbered folders, which are used in turn.
    ConfigValue<QString> ImageBackupPath{
        this, "Settings", "ImageBackupPath", DataPath(kImportFolder), PathSetting()};
    ConfigValue<int> MaxBackup{this, "Settings", "MaxBackup", 10, {.limit = Clamp(1, 99)}};
    // The number of the next backup folder. All programs that use the file count there. Nothing when it can't
    // be written. Any thread.
    static std::optional<int> NextBackup();

    // The sum of the bits of the values that the user is asked for (import/AskedValues.h).
    ConfigValue<int> HeaderModifierField{this, "Settings", "HeaderModifierField", -1};

    // Studies that the user enters get the next number.
    ConfigValue<bool> AutoGenAccessionNum{this, "Settings", "AutoGenAccessionNum", true};
    // All programs that use the file count there. Empty until somebody has written a first number into it, as
    // LastAccessionNumber.
    static QString NextAccessionNumber();

    // The comments that the user chooses from. When they are fixed, those that he types aren't kept.
    ConfigValue<bool> FixedComments{this, "ImageComments", "FixedComments", false};
    ConfigValue<int> MaxComments{this, "ImageComments", "MaxComments", 20};

private:
    std::deque<ScannerSettings> m_scanners; // by type
};

inline TScanConfig& ScanConfig()
{
    return Config<TScanConfig>();
}
