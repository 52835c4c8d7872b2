#include "acquisition/drivers/Scanners.h"

#include <algorithm>
#include <array>

const ScannerDriver* FindScannerDriver(int type)
{
    static const std::array kDrivers{VistaScanScanner(), VarianScanner(), ThalesScanner(), CrystalLTScanner(),
        ICRcoScanner(), OrexScanner(), ScanXScanner(), TeleopticScanner(), SamsungScanner(), AlaraScanner(),
        MicrotecScanner(), TwainScanner(), VidarScanner(), GenericScanner(), DRConsoleScanner()};
    const auto found = std::ranges::find(kDrivers, type, &ScannerDriver::type);
    return found == kDrivers.end() ? nullptr : &*found;
}
