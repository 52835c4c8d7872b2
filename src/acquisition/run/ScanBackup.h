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
    QDateTime written = {}; // the same to the millisecond, unless somebody has copied the folder
};

// Below the backup folder of the settings
QString BackupFolder(int number);
bool IsBackup(const QString& folder);

// The folder as its file describes it; nothing when there is none.
std::optional<ScanBackup> ReadBackup(const QString& folder);
// The latest first
std::vector<ScanBackup> ListBackups();

// Files that go along with the image, by the names that the driver has for them. Those that concern nobody
// any more don't.
QStringList FindCompanions(const QString& image, const QStringList& names);

struct MovedScans
{
    QString folder;    // where the images are now
    QStringList stuck; // images that are still where they were
};

// Moves images with all that belongs to them into the next folder, whose former content goes. Images that lie
// in a backup stay there.
MovedScans MoveToBackup(const ScannerDriver& driver, const QStringList& images, const ScanOrder& order);
