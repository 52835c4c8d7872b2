#pragma once

#include <QString>

// Lists the patients, studies and series of an archive database in a text file, for someone who holds the
// disc in hand.
void WriteArchiveContent(const QString& databaseFile, const QString& fileName, const QString& header);
