#pragma once

#include <QStringList>

// The journal of exposures: a row for each, with patient, projection and dose.
class TRJournal
{
public:
    // That occur in the current database, sorted.
    static QStringList GetBodyParts();
    // After an image was stored under another UID. Raises Exception when one of them is empty.
    static void UpdateSOPInstanceUID(const QString& oldUID, const QString& newUID);
};
