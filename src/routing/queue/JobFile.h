// Jobs that send files instead of stored images: pictures of views, made for the job alone. A job has one
// file or a folder of them, in the folder for temporary files.
#pragma once

#include "routing/queue/SendJob.h"

// The pattern of the file names, for GetTempFileNameIn.
inline const QString kJobFilePattern = QStringLiteral("FN_DICOMSend*.tmp");

bool IsUID(const QString& text);

// A new, empty folder for the pictures of a job.
QString MakeJobFolder();
// The pictures of a folder are numbered from 1 on.
QString PictureInFolder(const QString& folder, int number);

// Raises EAbort for a name that no job file has: whoever can write to the database could have any file sent.
QString JobFilePath(const TSendJob& job);
void RemoveJobFile(const TSendJob& job);
// Removes old files that no job needs: the workstation was killed before the job had its row, or after it
// was finished. Raises an error and removes nothing when a database that may have such jobs can't be asked.
void RemoveLostJobFiles();
// Gives each file of the job the patient who has its study after a correction. Raises EAbort when that isn't
// clear.
void CorrectJobFile(const TSendJob& job);
