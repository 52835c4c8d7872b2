// The journal of exposures: a row for each acquired image.
#pragma once

#include "database/connection/ViewerDM2.h"

class TDataset;

class TRJournal
{
public:
    // Adds the row of an image from its header. Without a connection the operations take one to the current
    // database.
    static void Add(const TDataset& image, IConnection connection = {});

    // An image was stored under a new UID: its rows follow. Answers how many there were.
    static int UpdateSOPInstanceUID(
        const QString& oldUid, const QString& newUid, IConnection connection = {});
};
