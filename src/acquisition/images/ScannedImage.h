// One exposure as a maker's program left it, on its way to a DICOM file.
#pragma once

#include "acquisition/run/ScanOrder.h"
#include "foundation/dicom/DicomObject.h"

#include <QSizeF>

struct Exposure;
struct ScannerDriver;

// What a reader is asked for.
struct ScanFile
{
    QString path;
    const ScannerSetup& scanner;
    const Exposure* exposure = nullptr; // of the newest image
};

// What a maker's file tells: the pixels with their size, depth and spacing, and the exposure. A program that
// writes DICOM files gives the whole object.
using ScannedImage = std::unique_ptr<TDicomObject>;

// Reads the file, and raises EAbort unless the pixels are as many as their description says: all that comes
// later relies on it. They are grey, one frame, not compressed.
ScannedImage ReadImage(const ScannerDriver& driver, const ScanFile& file);

// The same check alone, for readers that change pixels.
void CheckPixels(TDataset& image);

// The pixels lie row by row from the top, low byte first. Some programs write a few bytes behind them, which
// are dropped.
ScannedImage MakeScannedImage(const PixelDescription& layout, QByteArray pixels);

// What all drivers write alike.
void DescribeScan(TDataset& image, const ScanOrder& order, const ScannerDriver& driver);
