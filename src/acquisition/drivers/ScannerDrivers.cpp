#include "acquisition/drivers/Scanners.h"

#include <algorithm>
#include <array>

namespace {

const auto& Drivers()
{
    static const std::array kDrivers{VistaScanScanner(), VarianScanner(), ThalesScanner(), CrystalLTScanner(),
        ICRcoScanner(), OrexScanner(), ScanXScanner(), TeleopticScanner(), SamsungScanner(), AlaraScanner(),
        MicrotecScanner(), TwainScanner(), VidarScanner(), GenericScanner(), DRConsoleScanner()};
    return kDrivers;
}

}

const ScannerDriver* FindScannerDriver(int type)
{
    const auto found = std::ranges::find(Drivers(), type, &ScannerDriver::type);
    return found == Drivers().end() ? nullptr : &*found;
}

bool IsScannerMessage(const QString& name)
{
    return std::ranges::any_of(Drivers(), [&](const ScannerDriver& driver) {
        return *driver.message && name == QLatin1String(driver.message);
    });
}
