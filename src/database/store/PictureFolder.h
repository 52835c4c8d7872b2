// Whether the disk or share of a folder is there. What is written in its place is out of sight when it is
// back.
#pragma once

#include "frame/config/folders/OnlineArchiveConfig.h"

#include <functional>

// By their names.
bool HoldsStoredImages(const QString& folder);

// Former versions noted the folders among the settings. Where there is no database yet, these were copied from
// another workstation, whose folders say nothing here. To be called before the database is made.
void TakeOverFormerNotes();

// To be called before an image is written into the picture folder of a database, or into an archive. The
// first time, the folder gets a file that marks it, and the workstation notes its path. From then on the file
// must be there, and at once when the folder can't be new: that is only asked when there is no mark. Raises
// EDBStoreUnavailable.
void RequirePictureFolder(const QString& folder, const std::function<bool()>& mayBeNew = {});
// Whether images may lie in the folder that can't be seen now.
bool IsPictureFolderMissing(const QString& folder);

// Marks the folder of an archive that is there, so that it is missed from then on. When the archive isn't
// new, it must hold images: its disk may be away.
void MarkArchive(const TOnlineArchive& archive, bool isNew);
// Whether images may lie in an archive that can't be seen now.
bool IsArchiveMissing();
// The folders that can't be seen now, though images of the database with that picture folder may lie there.
QStringList FindAbsentFolders(const QString& pictures);

// The same for a folder from which other programs may take all that comes. Nothing marks it, but the drive on
// which it was before must be mounted, unless somebody has put the file of a picture folder there.
void RequireTargetFolder(const QString& folder);
