#pragma once

#include <QString>

// Puts a copy of the image into the folder, which ends in a slash: whole or not at all. A copy that is there
// already stays; another image of that name too, and the copy gets a free name beside it. Raises when it
// can't be written.
void CopyImageFile(const QString& source, const QString& folder);
