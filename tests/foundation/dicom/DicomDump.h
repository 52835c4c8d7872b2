// One line for each element of an object, here and by pydicom, so that both can be compared.
#pragma once

#include "foundation/dicom/DicomObject.h"

#include <map>

// "path tag representation length digest" of every element and frame, sorted. A path names the item:
// "00081140[0]".
QStringList Dump(const TDicomObject& object);

// What pydicom reads, by file; an error makes one line that begins with "ERROR". Runs Python once for all
// files.
std::map<QString, QStringList> DumpWithPydicom(const QStringList& files);
