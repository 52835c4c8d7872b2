// Any program that leaves TIFF files in a folder.
#pragma once

#include "acquisition/drivers/ScannerDriver.h"

ScannerDriver GenericScanner();
