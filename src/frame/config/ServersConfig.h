/*
 * Remembers the group and station last used for sending and for querying, as four values in the
 * "Servers" section of the kGlobalDataIni file, and gives access to them through ServersConfig().
 */
#pragma once

#include "frame/config/ConfigBase.h"
#include "platform/DataFolder.h"

// The DICOM nodes and groups that the user chose last.
class TServersConfig : public TConfigBase
{
public:
    TServersConfig()
        : TConfigBase(kGlobalDataIni)
    {
    }

    ConfigValue<QString> LastSendGroup{this, "Servers", "LastSendGroup"};
    ConfigValue<QString> LastSendStation{this, "Servers", "LastSendStation"};
    ConfigValue<QString> LastQueryGroup{this, "Servers", "LastQueryGroup"};
    ConfigValue<QString> LastQueryStation{this, "Servers", "LastQueryStation"};
};

inline TServersConfig& ServersConfig()
{
    return Config<TServersConfig>();
}
