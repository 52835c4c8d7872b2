// What the records of a DICOMDIR tell of a file.
#pragma once

#include "foundation/dicom/Dataset.h"

enum class RecordLevel
{
    Patient,
    Study,
    Series,
    File
};

// Makes blanks of line breaks and other control characters.
QString OneLine(QString text);

// The type of a file's record follows from its SOP class. Readers expect some values even where the object
// has none; those that the standard doesn't allow to be empty are made up as far as that harms nobody.
std::unique_ptr<TDataset> MakeDirectoryRecord(const TDataset& object, RecordLevel level);
