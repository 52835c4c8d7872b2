#pragma once

#include "database/connection/ViewerDM2.h"

#include <QStringList>

class TDBPatient;
class TDataset;
class TSqlFilter;

// The journal of exposures: a row for each, with patient, projection and dose.
class TRJournal
{
public:
    // The body parts that occur in the current database, sorted.
    static QStringList GetBodyParts();
    // Adds the row of an acquired image from its header.
    static void Add(const TDataset& image);
    // To be called after an image was stored under another UID; answers how many rows it had. Raises
    // Exception when one of them is empty.
    static int UpdateSOPInstanceUID(const QString& oldUID, const QString& newUID);
    // To be called after a correction: the stored images that the filter selects are this patient's now.
    static void SetPatient(
        const IConnection& connection, const TSqlFilter& images, const TDBPatient& patient);
};
