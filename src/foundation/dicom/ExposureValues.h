// Tube current, exposure time and their product stand in an image twice: in whole mA, ms and mAs, and exactly
// in thousandths of these.
#pragma once

#include "foundation/dicom/Dataset.h"

bool IsExposureValue(DicomTag tag);

// In mA, ms or mAs, exactly where the image knows it. Any other attribute gives its text.
QString GetExposureText(const TDataset& image, DicomTag tag);
// Both elements. They become empty for a text that is no number. Any other attribute gets the text.
void SetExposureText(TDataset& image, DicomTag tag, const QString& text);
