#include "acquisition/drivers/GenericScanner.h"

#include <algorithm>
#include <array>

const ScannerDriver* FindScannerDriver(int type)
{
    static const std::array kDrivers{GenericScanner()};
    const auto found = std::ranges::find(kDrivers, type, &ScannerDriver::type);
    return found == kDrivers.end() ? nullptr : &*found;
}
