// The jobs that bring old studies to discs, as the database keeps them: each fills one disc. Rows are never
// deleted. They alone tell which number is taken and which folder is whose.
#pragma once

#include "database/archive/ArchiveFolder.h"

enum class ArchiveJobStatus
{
    Stored = 10,
    Filled = 100,
    Burned = 110,
    Verified = 120,
    Completed = 140,
    Reset = 150 // given up; no image belongs to it
};

// How far an image has come on its way to a disc.
enum class ImageState
{
    None = 0,
    Assigned = 10,
    Included = 50, // a copy lies in the folder of the job
    Burned = 60,
    Verified = 70,
    Removed = 80, // only the disc has the image
    SourceFileNotFound = 999
};

struct ArchiveJobSettings
{
    bool automatic = true;
    bool useCompression = true;
    QString archiveDir = {}; // the folder of the job, with a slash at its end
    int mediaSizeInMB = 0;
    qint64 uncompressedSize = 0; // of the images included, in bytes
    qint64 compressedSize = 0;   // of their copies in the folder of the job
    int minContentAge = 14;      // in days

    // As in `Automatic=1, UseCompression=1, "ArchiveDir=/my pictures/"`. What is missing keeps its default.
    static ArchiveJobSettings FromText(const QString& text);
    QString ToText() const;
};

struct ArchiveJob
{
    int id = -1;
    QString label; // of the disc
    ArchiveJobStatus status = ArchiveJobStatus::Stored;
    ArchiveJobSettings settings;
};

// The label that the next job of the database would get.
QString GetNextMediumLabel(const ImageDatabase& database);
// Gives the job its id, its label and its folder below the given one, also when another workstation stores
// one at the same moment.
void StoreJob(ArchiveJob& job, const ImageDatabase& database, const QString& archiveMainDir);
void UpdateJob(const ArchiveJob& job, const IConnection& connection);

// The oldest job of this workstation that isn't done.
std::optional<ArchiveJob> FindUnfinishedJob(const QString& databaseFile);
// The labels of the jobs of this workstation that need their folder no more.
QStringList FindFinishedLabels(const QString& databaseFile);

// The images of the job that have come just so far.
std::vector<OldImage> FindJobImages(const QString& databaseFile, const ArchiveJob& job, ImageState state);
// Answers how many images there were.
int MoveOn(const ArchiveJob& job, ImageState from, ImageState to, const IConnection& connection);
// These images belong to no job any more.
void Release(const ArchiveJob& job, const std::vector<int>& images, const IConnection& connection);
// Gives the job up with all its images. Answers how many these were.
int ResetJob(ArchiveJob& job, const QString& databaseFile);
