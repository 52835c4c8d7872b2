// Entries of the worklist may name a node to which their study goes.
#pragma once

#include "database/connection/ViewerDM2.h"

#include <QDateTime>

#include <vector>

struct TWorklistSCURoutingJob
{
    int id = -1;
    QDateTime insertDate;
    QString patientName;
    QString patientID;
    QString studyInstanceUID;
    QString forwardToAE;
    QString host;
    int port = 0;
    bool isProcessed = false;
};

// Queues the study for every entry that isn't processed yet, and for the others what was stored since.
// Answers how many entries there are in all. An error ends it: the entries before it are processed, the
// others wait for the next call.
int RouteStudy(const QString& patientName, const QString& patientID, const QString& studyInstanceUID);

std::vector<TWorklistSCURoutingJob> LoadWorklistJobs(const IConnection& connection,
    const QString& patientName, const QString& patientID, const QString& studyInstanceUID);
// Raises Exception when the entry is gone.
void SaveWorklistJob(const IConnection& connection, const TWorklistSCURoutingJob& job);
