// Values in the byte order of big-endian files. In memory the low byte comes first.
#pragma once

#include "foundation/dicom/Tag.h"

#include <QByteArray>

// The bytes of a tag: first its group, then its element.
QByteArray TagBytes(DicomTag tag, bool bigEndian);

// Turns the bytes of each number round; those of a last, incomplete one stay.
void SwapNumbers(char* bytes, qsizetype size, int numberSize);

// The same for a value of fragments, whose item headers are numbers too. Raises EDicomException for a broken
// one.
void SwapFragments(QByteArray& value, int numberSize, bool fromBigEndian);
