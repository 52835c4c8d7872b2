#pragma once

#include "frame/config/ConfigBase.h"
#include "platform/DataFolder.h"

// What is written of the institution into the images that are made here.
class TInstitutionConfig : public TConfigBase
{
public:
    TInstitutionConfig()
        : TConfigBase(kInstitutionIni)
    {
    }

    ConfigValue<QString> Address{this, "Institution", "Address", QStringLiteral("My Address")};
    ConfigValue<QString> Name{this, "Institution", "Name", QStringLiteral("My Institution")};
    ConfigValue<QString> CaptionSuffix{
        this, "Institution", "CaptionSuffix", {}, {KeptByDefaults}}; // of viewer windows
};

inline TInstitutionConfig& InstitutionConfig()
{
    return Config<TInstitutionConfig>();
}
