// What the online archive and the archive on discs share: old studies, and files that change their place.
#pragma once

#include "database/store/FoundImages.h"

#include <QLockFile>

// The only run or clean-up in an archive folder, among all workstations. Raises EArchiveException while there
// is another one, or when the folder can't be written. The lock of a killed program ends with it.
class TArchiveLock
{
public:
    explicit TArchiveLock(const QString& folder);

private:
    QLockFile m_file;
};

struct OldStudy
{
    int id = -1;
    int patientDBID = -1;
    QString patientName;
    QString patientID;
    QString studyInstanceUID;
    QString description;
    QDate date;
};
// Studies made before that day with an image that meets the condition, the oldest first.
std::vector<OldStudy> FindOldStudies(
    const QString& databaseFile, QDate before, const QString& imageCondition);

struct OldImage
{
    int id = -1;
    QString name; // of its file
    QString sopInstanceUID;
    QString studyInstanceUID;
};
std::vector<OldImage> FindImagesOf(
    const QString& databaseFile, const OldStudy& study, const QString& imageCondition);

// Images that are loaded here may still read pixels from their files.
bool IsStudyLoaded(const QString& studyInstanceUID);

// Before an image leaves the picture folder: its measurements and view settings stay there, at the place
// where they are looked for from then on. Images of older layouts had them elsewhere. Raises EInOutError.
void KeepCompanions(const QString& imagePath, const ImageDatabase& database);
// To be called when the image has left: then what still lies beside its former place is of no use.
void RemoveOldCompanions(const QString& imagePath, const ImageDatabase& database);

// Whether the copy holds the same bytes, on the disk and not only in memory.
bool IsSameOnDisk(const QString& original, const QString& copy);

// Calls the function for every number below the count, in several threads that give way to the user.
void ForEachInBackground(int count, const std::function<void(int)>& work);
