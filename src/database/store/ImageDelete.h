#pragma once

#include "database/store/ImageSelection.h"

// Deletes what the keys select on that level from the current database, then the files, and notes it in the
// log of deleted images. Answers how many rows went.
int DeleteImages(const TImageKeys& keys, ImageLevel level, bool manually);
