// What the rows of a patient and a study say in images: the one table for whoever writes images or corrects
// them.
#pragma once

#include "foundation/dicom/Dataset.h"

class TDBPatient;
class TDBStudy;

struct AttributeValue
{
    DicomTag tag;
    QString value; // as DICOM writes it
};
using AttributeValues = std::vector<AttributeValue>;

AttributeValues ValuesOf(const TDBPatient& patient);
// Without the UID of the study, which no correction changes.
AttributeValues ValuesOf(const TDBStudy& study);
