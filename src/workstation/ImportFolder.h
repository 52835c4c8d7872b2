// Files that wait for their import, each in a folder of its own, since many have the same name. Those that
// the program doesn't get to are there at its next start.
#pragma once

#include <QStringList>

// Takes a file away from its place, so that its name is free, and answers its entry in the import folder.
// A file on another drive waits beside its old place, and the entry is a link to it. What a link of the
// sender leads to, what a database or an archive keeps, and what can't be taken away, stays where it is: a
// copy waits for the import. Empty when the folder can't be written.
QString AddToImportFolder(const QString& file);

// The entries in the order in which they came.
QStringList EntriesOfImportFolder();

// The file that an entry stands for.
QString FileOfImportEntry(const QString& entry);
// Removes what is left of an entry whose file was taken away. A file that could neither be stored nor put
// aside stays.
void RemoveImportEntry(const QString& entry);
