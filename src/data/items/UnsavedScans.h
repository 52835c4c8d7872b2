// The files of images that were acquired or made here and aren't stored yet. They lie apart for each running
// workstation, so that the next start finds what a killed one has left. What the user does to such an image
// lies in companion files beside it.
#pragma once

#include "interfaces/DataItem.h"

#include <QStringList>

// The name for a new image of a study in that database, which keeps where it comes from: a scanner, a camera,
// or the file of a picture or document (TemporaryCopy).
QString NewUnsavedScan(const QString& databaseFile, DataItemOption origin = DataItemOption::Scanned);
DataItemOption OriginOfScan(const QString& fileName);

// Whether the file has such a name, and lies where the program puts them: the user's own folders may be
// called so, too. Any thread.
bool IsUnsavedScan(const QString& fileName);
// Together with its companion files. Any thread.
void RemoveUnsavedScan(const QString& fileName);

// The database whose study the image belongs to; empty for other files. Any thread.
QString DatabaseOfScan(const QString& fileName);

// The images of workstations that have ended. They are this one's from now on.
QStringList TakeOverUnsavedScans();

// At the end of the program. What isn't stored by then is there at the next start.
void LeaveUnsavedScans();
