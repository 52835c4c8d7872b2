// Takes out of images who they belong to.
#pragma once

#include "foundation/dicom/Dataset.h"

// By the basic profile of DICOM PS3.15, Annex E. The same key replaces UIDs and the patient's ID always
// alike, so that images keep together; without it nobody finds the original again. An object that is
// anonymous already keeps its ID and UIDs, or workstations that forward it to each other would never come to
// rest. Raises EAbort for an object that may name the patient where this can't be seen: a document, or
// letters within the pixels.
void Anonymize(TDataset& data, const QString& key);

QString NewAnonymizerKey();
// After a correction of the patient. Images that had the same key get the same new one.
QString NextAnonymizerKey(const QString& key);
