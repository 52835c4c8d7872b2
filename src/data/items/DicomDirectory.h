// The records of a DICOMDIR and the links between them.
#pragma once

#include "foundation/dicom/Dataset.h"

// In the file a record names others by their places in it.

inline bool IsDicomDirectory(const TDataset& data)
{
    return data.Find(tag::DirectoryRecordSequence) != nullptr;
}

// Turns the places into indices of the records.
void ResolveDirectoryLinks(TDataset& directory);

// The index of the record that a link leads to, -1 for none. Links of damaged media may lead in circles.
int GetDirectoryLink(const TDataset& record, DicomTag link);
