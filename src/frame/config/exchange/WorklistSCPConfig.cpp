#include "frame/config/exchange/WorklistSCPConfig.h"

TWorklistSCPConfig::TWorklistSCPConfig()
    : TIntegrationConfig(kWorklistScpIni)
{
}

TWorklistSCPGDTConfig::TWorklistSCPGDTConfig()
    : TGDTConfig(kWorklistScpIni)
{
}

TWorklistSCPConfig& WorklistSCPConfig()
{
    return Config<TWorklistSCPConfig>();
}

TWorklistSCPGDTConfig& WorklistSCPGDTConfig()
{
    return Config<TWorklistSCPGDTConfig>();
}
