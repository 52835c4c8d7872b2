// Images that come by two files: one may have been listed as it was opened, and again since it is stored.
#pragma once

#include "network/services/StoreImages.h"

struct DoubleImages
{
    QStringList copies; // files whose image another file has as well
    QStringList others; // files with the UID of an earlier file's image, but another picture or patient
};

// Reads the files of images that are listed twice: not for the main thread.
DoubleImages FindDoubleImages(const TStoreImages& files);
