#pragma once

#include "database/store/FoundImages.h"

// For the user: which images these are whose files can't be found, and what isn't there of the folders where
// they may lie.
QString TellMissing(const std::vector<FoundImage>& images, const QString& pictures);
