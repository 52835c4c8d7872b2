#pragma once

#include <QString>

// To be called before an image is written into the picture folder of a database. The first time, the folder
// gets a file that marks it, and the workstation notes its path. From then on the file must be there: the
// disk of the folder may not be mounted, and what is written in its place is out of sight when the disk is
// back. Raises EDBStore then.
void RequirePictureFolder(const QString& folder);
// Whether images may lie in the folder that can't be seen now.
bool IsPictureFolderMissing(const QString& folder);
