// Moves the image files of old studies to a larger disk. The studies stay in the database.
#pragma once

#include "database/archive/ArchiveFolder.h"
#include "frame/config/folders/OnlineArchiveConfig.h"

#include <stop_token>

struct OnlineArchiveTask
{
    ImageDatabase database;
    TOnlineArchive archive;
    int minAgeInDays = 180;
    bool isScheduled = false;
    // Before each study, in the thread of the run
    std::function<void(const OldStudy&, int index, int count)> onStudy = {};
};

struct OnlineArchiveResult
{
    int moved = 0;
    int failed = 0;        // these images stay where they are until the next run
    int openStudies = 0;   // studies that stay, too, as their images are loaded
    bool isFull = false;   // the run ended because the archive has hardly any space left
    bool isShared = false; // another database has images in the archive under names that are needed
};

// The oldest studies first, without those that are loaded here. May be stopped or killed at any moment: every
// image is in one of the folders, and the next run goes on. Raises when the archive folder isn't fit.
OnlineArchiveResult RunOnlineArchive(const OnlineArchiveTask& task, const std::stop_token& stop);
