// What a CAD program has written about mammograms.
#pragma once

#include "filters/annotation/CADFindings.h"

#include <map>

struct SRDocument;

struct CADReport
{
    QString moment{};                                // when its content was made; the latest report counts
    bool hasSucceeded = false;                       // the analysis; else the findings say nothing
    std::map<QString, CADReportedImagePtr> images{}; // by SOP Instance UID, also those without findings
};
using CADReportPtr = std::shared_ptr<const CADReport>;

CADReport ReadCADReport(const SRDocument& document);
