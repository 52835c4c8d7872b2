// Reports that the user writes in his word processor.
#pragma once

#include "interfaces/DataBase.h"

// Opens a copy of the report template for the study. The document becomes a part of the study when it was
// saved and closed; until then its copy stays. Returns at once.
void WriteReport(const TImageKeys& study);
// Goes on with reports whose workstation was killed while they were being written.
void ResumeReports();
