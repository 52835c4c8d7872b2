// What the makers' programs left is kept for a while in numbered folders, each with a file that names the
// patient. It can be imported again.
#pragma once

#include "acquisition/drivers/ScannerDriver.h"

struct ScanBackup
{
    QString folder;
    QString patientName = {};
    QString patientID = {};
    QString accessionNumber = {};
    QDateTime time = {};
    // Exact to the millisecond: by it the backup is known again, unless somebody has copied the folder.
    QDateTime written = {};
};

// Below the backup folder of the settings
QString BackupFolder(int number);
bool IsBackup(const QString& folder);

// The folder as its file describes it; nothing when there is none.
std::optional<ScanBackup> ReadBackup(const QString& folder);
// The latest first
std::vector<ScanBackup> ListBackups();

// The files that go along with the image, by the names that the driver has for them, but for those that
// belong to earlier patients.
QStringList FindCompanions(const QString& image, const QStringList& names);

struct MovedScans
{
    QString folder;    // where the images are now
    QStringList stuck; // images that are still where they were
};

// Moves images with all that belongs to them into the next backup folder, whose former content is deleted.
// Images that already lie in a backup stay where they are. A folder isn't used again before its images are
// marked as taken: until then no patient has got them.
MovedScans MoveToBackup(const ScannerDriver& driver, const QStringList& images, const ScanOrder& order);
void MarkAsTaken(const QString& folder);
