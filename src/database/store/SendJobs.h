#pragma once

#include "interfaces/DataBase.h"

// Adds the job to the queue in the current database, which the DICOM service program works off.
void AddSendJobRow(const TSendJobRequest& request);
