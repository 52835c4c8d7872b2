// The files of images that were acquired here and aren't stored yet. They lie apart for each running
// workstation, so that the next start finds what a killed one has left.
#pragma once

#include <QStringList>

// The name for a new image of a study in that database.
QString NewUnsavedScan(const QString& databaseFile);

// The database whose study the image belongs to; empty for other files. Any thread.
QString DatabaseOfScan(const QString& fileName);

// The images of workstations that have ended. They are this one's from now on.
QStringList TakeOverUnsavedScans();

// At the end of the program. What isn't stored by then is there at the next start.
void LeaveUnsavedScans();
