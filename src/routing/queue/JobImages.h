#pragma once

#include "routing/queue/SendJob.h"

#include <set>

struct JobImage
{
    int id = 0; // of its row; 0 for a file
    QString path = {};
    QString sopClassUID = {}; // empty when the row doesn't have it
    QString sopInstanceUID = {};
    QString transferSyntaxUID = {}; // likewise
    bool isUnseen = false;          // it came after the user had accepted letters in the others
};

struct JobImages
{
    std::vector<JobImage> images; // by their ids, so that later ones come last
    std::vector<int> ids;         // of these and of those that can't be sent:
    int missing = 0;              // there is no file
    int onDiscs = 0;              // it is only on a disc
    QStringList refused = {};     // the node doesn't take it: their names for the user
    int total = 0;                // also of what earlier tries have sent
    bool mayComeBack = false;     // those that are missing: a disk or share isn't there
};

// What the node doesn't have yet. Every file is looked for in the folders of the job's database.
JobImages FindJobImages(const TSendJob& job);

// Keeps with the job which of the images the node has now. The ids are sorted.
void NoteSent(TSendJob& job, const std::vector<int>& ids, const std::set<int>& sent);
