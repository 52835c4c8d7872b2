// The thumbnail files of stored series, by which the study browser shows what it lists.
#pragma once

#include "database/store/FoundImages.h"

#include <stop_token>

// Draws the thumbnail in the background, from an image that was just stored, unless the series has one.
void MakeThumbnail(const QString& imageFile, const QString& thumbnailFile);

// Images of the series were deleted, and its thumbnail may show one of them: it is made anew from the first
// image that is left.
void RenewThumbnail(const ImageDatabase& database, int seriesID, const QString& stem);

// Walks the database on display: series without thumbnail get one, and those in the format of older
// installations are converted. Returns when all is done; the log has the numbers.
void MakeMissingThumbnails(std::stop_token stop);
