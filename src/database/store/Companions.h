// What the user did to an image lies in files beside it, whose names follow from that of the image.
#pragma once

#include <QString>

// Whether the file is such a companion of an image in its folder.
bool IsCompanionFile(const QString& fileName);

// Gives a stored image those that lie beside its source. One that is there stays. Raises EInOutError when one
// can't be written.
void CopyCompanionFiles(const QString& source, const QString& storedImage);
