// Pictures and documents become DICOM objects of a patient's study.
#pragma once

#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"

class TDataset;

// What every object tells of its patient and study. It is the only one of a new series.
void DescribeNewObject(TDataset& data, const char* sopClass, const char* modality, const QDateTime& time,
    const TDBPatient& patient, const TDBStudy& study);

// By its extension
bool IsPictureFile(const QString& fileName);
// Whether it is a picture or a document.
bool CanBeConverted(const QString& fileName);

// Writes the target as a whole, in place of a file that is there. Each object is a series of its own. Any
// thread. Raises EAbort, with a text for the user, for a file that isn't what its extension says.
void ConvertToDicom(
    const QString& source, const TDBPatient& patient, const QString& target, const TDBStudy& study);

// The same for documents of a word processor, whatever their extension is.
void WordDocumentToDicom(
    const QString& source, const TDBPatient& patient, const QString& target, const TDBStudy& study);
