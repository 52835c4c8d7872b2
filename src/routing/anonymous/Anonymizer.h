// Takes out of images who they belong to.
#pragma once

#include "foundation/dicom/Dataset.h"

// By the basic profile of DICOM PS3.15, Annex E. The same key replaces UIDs and the patient's ID always
// alike, so that images keep together; without it nobody finds the original again. Raises EAbort for an
// object that may name the patient where this can't be seen: a document, or letters within the pixels.
void Anonymize(TDataset& data, const QString& key);

QString NewAnonymizerKey();
