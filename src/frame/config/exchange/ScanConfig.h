#pragma once

#include "frame/config/ConfigBase.h"
#include "platform/DataFolder.h"

// The fields of a new image's header that the user is asked for. A set of them is the sum of their values.
enum class HeaderField
{
    ImageComment = 1,
    BodyPart = 2,
    ViewPosition = 4,
    BodyThickness = 8,
    KVP = 16,
    TubeCurrent = 32,
    Duration = 64,
    DoseIndicator = 128,
    DoseAreaProduct = 256,
    Exposure = 512
};

// How images are taken over from scanners.
class TScanConfig : public TConfigBase
{
public:
    TScanConfig()
        : TConfigBase(kXRayIni)
    {
    }

    ConfigValue<int> HeaderModifierField{this, "Settings", "HeaderModifierField", -1}; // 0: nobody is asked

    // Studies that the user enters get the next number.
    ConfigValue<bool> AutoGenAccessionNum{this, "Settings", "AutoGenAccessionNum", true};
    // Counts on in the file, for all who use it. Empty until somebody has written a first number there, as
    // LastAccessionNumber.
    static QString NextAccessionNumber();

    // The comments that the user chooses from
    ConfigValue<bool> FixedComments{this, "ImageComments", "FixedComments", false}; // new ones aren't kept
    ConfigValue<int> MaxComments{this, "ImageComments", "MaxComments", 20};
};

inline TScanConfig& ScanConfig()
{
    return Config<TScanConfig>();
}
