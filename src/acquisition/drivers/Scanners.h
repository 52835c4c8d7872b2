// The rows of the table, by the kind of files that the makers' programs leave.
#pragma once

#include "acquisition/drivers/ScannerDriver.h"

// TIFF
ScannerDriver GenericScanner(); // for any program that leaves images in a folder
ScannerDriver MicrotecScanner();
ScannerDriver DRConsoleScanner();
ScannerDriver CrystalLTScanner();
ScannerDriver ICRcoScanner();

// Plain pixels
ScannerDriver VistaScanScanner();
ScannerDriver ScanXScanner();
// At the start of the workstation: its program may have been killed since it told that it runs, and the next
// scan would wait for it.
void ForgetRunningVistaScan();
ScannerDriver VarianScanner();
ScannerDriver SamsungScanner();
ScannerDriver AlaraScanner();
ScannerDriver TwainScanner();
ScannerDriver VidarScanner();

// DICOM
ScannerDriver ThalesScanner();
ScannerDriver OrexScanner();
ScannerDriver TeleopticScanner();
