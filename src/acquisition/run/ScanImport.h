// The images that a maker's program left become DICOM files.
#pragma once

#include "acquisition/run/ScanBackup.h"

struct ImportedScans
{
    QStringList files = {};    // unsaved images, to be shown
    QStringList problems = {}; // texts for the user
    QStringList backups = {};  // the folders where the makers' files are now
};

// The image files that lie there, by name. "folder" is where they were found. With the UID of a study, those
// that only wait for it are among them.
struct FoundScans
{
    QString folder;
    QStringList files;
};
FoundScans FindScans(const ScannerDriver& driver, const ScannerSetup& scanner, const QString& folder,
    const QString& study = {});

// Before another patient is scanned: what lies there beside no image is of earlier ones, and tells nothing
// from now on. It isn't deleted, as the folder may hold other things too.
void PassOverSideFiles(const ScannerDriver& driver, const QString& folder);

// Moves the images to the backup. Those that can't be moved aren't found in their folder any more, and a text
// for the user names each.
MovedScans MoveAway(
    const ScannerDriver& driver, const QStringList& images, const ScanOrder& order, QStringList& problems);

// In a thread. All images that can be read come, or none when a stop is requested. Each file that was there
// lies in the backup afterwards.
ImportedScans ImportScans(
    const ScannerDriver& driver, const ScanOrder& order, const QString& folder, const std::stop_token& stop);

// One image, turned as the settings say.
void ConvertScan(
    const ScannerDriver& driver, const ScanFile& file, const ScanOrder& order, const QString& target);
