#pragma once

#include "routing/queue/SendJob.h"

#include <set>

struct JobImage
{
    int id = 0; // of the image's row; 0 for a file that has none
    QString path = {};
    QString sopClassUID = {}; // empty when the row doesn't tell it
    QString sopInstanceUID = {};
    QString transferSyntaxUID = {}; // empty when the row doesn't tell it
    bool isUnseen = false;          // the image came after the user had accepted letters in the others
};

struct JobImages
{
    std::vector<JobImage> images; // in the order of their ids, so that later ones come last
    std::vector<int> ids;         // of all images that the node lacks: those above and the following
    int missing = 0;              // images whose file isn't there
    int onDiscs = 0;              // images that are only on a disc
    QStringList refused = {};     // names of the images that the node refuses for good
    int total = 0;                // images of the job, with those that the node has
    bool mayComeBack = false;     // images are missing because a disk or share isn't there
    QString whichMissing = {};    // for the user
};

// Finds what the node doesn't have yet. Every file is looked for in the folders of the job's database.
JobImages FindJobImages(const TSendJob& job);

// Keeps with the job which of the images the node has now. The ids are sorted.
void NoteSent(TSendJob& job, const std::vector<int>& ids, const std::set<int>& sent);
