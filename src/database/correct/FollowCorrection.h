// Images that were corrected elsewhere since others of their study came from there.
#pragma once

#include "database/store/FoundImages.h"

// The file tells which patient it had before. When its study still lies under that one, it moves to the
// patient of the file. Otherwise the study would lie under both, and its images that are here already would
// be refused. False when there is nothing to do.
bool FollowCorrection(const TDataset& image, const ImageDatabase& database);
