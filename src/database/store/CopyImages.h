#pragma once

#include "interfaces/DataBase.h"

#include <stop_token>

struct CopiedImages
{
    int copied = 0;
    int present = 0;      // the target had them already
    QStringList failures; // the name of each image that couldn't be copied, with the reason
};

// Copies what the keys select in the current database into another one, with view settings and measurements.
// The originals stay. Raises Exception when the keys select nothing, or nothing can be stored at present.
CopiedImages CopyImagesTo(const TDatabaseItem& target, const TImageKeys& keys,
    const std::function<void(int index, int count)>& onImage, const std::stop_token& stop);
