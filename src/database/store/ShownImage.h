// Images on display, as the image database knows them.
#pragma once

#include "database/store/FoundImages.h"

class IDataItem;

// The database to which a loaded image belongs: the user may look at another one since.
ImageDatabase DatabaseOf(const IDataItem& item);

// The row of an image that is on display, in the database that it was opened from.
struct ShownImage
{
    QString databaseFile;
    int id = -1;
    int studyID = -1;
};
// Finds the row also when somebody has corrected whose image it is since it was opened. Nothing when it isn't
// stored.
std::optional<ShownImage> FindShownImage(const IDataItem& item);
