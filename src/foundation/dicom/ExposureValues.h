// Tube current, exposure time and their product stand in an image twice: in whole mA, ms and mAs, and exactly
// in thousandths of these.
#pragma once

#include "foundation/dicom/Dataset.h"

bool IsExposureValue(DicomTag tag);

// The value in mA, ms or mAs, with its decimals where the image has them. Any other attribute gives its text.
QString GetExposureText(const TDataset& image, DicomTag tag);
// Sets both elements, or empties them for a text that is no number. Any other attribute gets the text.
void SetExposureText(TDataset& image, DicomTag tag, const QString& text);
