#include "acquisition/run/ScanOrder.h"

#include "frame/config/exchange/ScanConfig.h"

ScannerSetup GetScannerSetup()
{
    const int type = ScanConfig().ScannerType;
    const ScannerSettings& settings = ScanConfig().SettingsOf(type);
    return {.type = type,
        .program = settings.ScanExePath,
        .imageFolder = settings.ImagePath,
        .manufacturer = settings.ManufacturerName,
        .model = settings.ManufacturerModelName,
        .version = settings.VersionInfo};
}
