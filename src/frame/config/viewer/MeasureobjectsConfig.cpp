/*
 * Ties the look of measurements to the global data file and gives access to it.
 */
#include "frame/config/viewer/MeasureobjectsConfig.h"

#include "platform/DataFolder.h"

TMeasureobjectsConfig::TMeasureobjectsConfig()
    : TConfigBase(kGlobalDataIni)
{
}

TMeasureobjectsConfig& MeasureobjectsConfig()
{
    return Config<TMeasureobjectsConfig>();
}
