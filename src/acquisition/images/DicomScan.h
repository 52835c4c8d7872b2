// Images of programs that write DICOM files themselves.
#pragma once

#include "acquisition/images/ScannedImage.h"

// The whole object. Compressed pixels are expanded.
ScannedImage ReadDicomScan(const QString& fileName);

// Whoever the program has written down, the image is of that patient and study, in a new series.
void SetIdentity(TDataset& image, const ScanOrder& order);

// Keeps what the program knows of the image, but for the identity.
void DescribeDicomScan(TDataset& image, const ScanOrder& order, const ScannerDriver& driver);
