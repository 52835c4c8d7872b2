// The rows of the table, by the kind of files that the makers' programs leave.
#pragma once

#include "acquisition/drivers/ScannerDriver.h"

// TIFF
ScannerDriver GenericScanner(); // any program that leaves them in a folder
ScannerDriver MicrotecScanner();
ScannerDriver DRConsoleScanner();
ScannerDriver CrystalLTScanner();
ScannerDriver ICRcoScanner();

// Plain pixels
ScannerDriver VistaScanScanner();
ScannerDriver ScanXScanner();
ScannerDriver VarianScanner();
ScannerDriver SamsungScanner();
ScannerDriver AlaraScanner();
ScannerDriver TwainScanner();
ScannerDriver VidarScanner();

// DICOM
ScannerDriver ThalesScanner();
ScannerDriver OrexScanner();
ScannerDriver TeleopticScanner();
