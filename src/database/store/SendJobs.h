#pragma once

#include "database/connection/ViewerDM2.h"
#include "interfaces/DataBase.h"

// Adds the job to the queue in the database of the connection, where its images are too. Images that are made
// anonymous stay together over all jobs with the same key. Answers the id of its row.
int AddSendJobRow(
    const TSendJobRequest& request, const IConnection& connection, const QString& anonymizerKey = {});
