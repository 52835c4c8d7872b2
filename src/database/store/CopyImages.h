#pragma once

#include "database/store/FoundImages.h"

#include <stop_token>

struct CopiedImages
{
    int copied = 0;
    int present = 0;      // the target had them already
    QStringList failures; // the name of each image that couldn't be copied, with the reason
};

// Gives the copy of an image what was found on it in an examination. Findings that the copy has stay.
void CopyFindings(const FoundImage& image, const QString& fromDatabase, const QString& toDatabase);

// Copies what the keys select in the current database into another one, with view settings, measurements and
// findings. The originals stay. Raises Exception when the keys select nothing, or nothing can be stored at
// present.
CopiedImages CopyImagesTo(const TDatabaseItem& target, const TImageKeys& keys,
    const std::function<void(int index, int count)>& onImage, const std::stop_token& stop);
