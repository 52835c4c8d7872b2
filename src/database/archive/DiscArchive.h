// Brings old studies to discs that carry a database of their own.
#pragma once

#include "database/archive/ArchiveJob.h"

#include <stop_token>

// What the user sees of a run. Called in its thread, and in those that help it.
class IArchiveProgress
{
public:
    virtual ~IArchiveProgress() = default;
    virtual void JobStarted(const ArchiveJob& job) = 0;
    virtual void ShowStatus(const QString& text) = 0;
    virtual void ShowProgress(qint64 position, qint64 maximum) = 0; // in bytes while the disc is filled
};

struct DiscArchiveTask
{
    ImageDatabase database;
    QString archiveMainDir; // ends in a slash
    bool useCompression = true;
    int mediaSizeInMB = 650;
    int minAgeInDays = 7;
    int confirmLevel = 60; // discs that are less full, in percent, are only written when the user says so
};

// Fills a disc with the images of the oldest studies, writes it, reads it back, and then removes their files
// from the picture folder. Goes on with the job that a killed program left, if there is one. Raises the
// exceptions of ArchiveErrors.h; what has not been read back from a disc stays where it was.
void RunDiscArchive(const DiscArchiveTask& task, IArchiveProgress& progress, const std::stop_token& stop);
