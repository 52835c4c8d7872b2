// The file in which a generator keeps the values of the last exposure.
#pragma once

#include "foundation/dicom/Dataset.h"

struct ExposureFile
{
    std::vector<std::pair<DicomTag, QString>> values;
    bool isIntact = false; // its check character fits
};

// Raises EAbort for a file of another kind.
ExposureFile ReadExposureFile(const QString& path);

// By ISO 7064, MOD 37-2. Characters other than digits, capitals and "*" count as "0".
char ExposureCheckCharacter(const QByteArray& text);
