// The files of images whose rows are gone. The database has their list until they are gone too, for the case
// that the program is killed meanwhile or can't reach them.
#pragma once

#include "database/store/FoundImages.h"

#include <stop_token>

struct DeletedImage
{
    QString stem; // of the files of its series
    int number;
    QString sopInstanceUID;
    bool isArchived = false; // the file went to an online archive
};

// In the transaction that deletes the rows.
void NoteDeletedFiles(const IConnection& connection, const std::vector<DeletedImage>& images);
// Removes all files that are noted, also by other programs. Files that can't be seen now stay noted, and so
// do those that are left when it is stopped.
void RemoveDeletedFiles(const ImageDatabase& database, const std::stop_token& stop = {});
// Whether files that went to an archive stay noted because its disk is away.
bool DoArchivedFilesWait(const ImageDatabase& database);
