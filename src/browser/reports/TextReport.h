// Short reports about images, as DICOM objects.
#pragma once

#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"

#include <span>
#include <vector>

struct ReportTitle
{
    const char* code; // stands for the title in a stored report
    const char* meaning;
    const char* modalities = ""; // whose images usually get it
};
std::span<const ReportTitle> ReportTitles();
int UsualTitle(const QString& modality); // its place among the titles

struct ReportedImage
{
    QString sopClassUID;
    QString sopInstanceUID;
    QString seriesInstanceUID; // that it is stored in
    QString studyInstanceUID;
};

struct TextReport
{
    int title = 0; // its place in ReportTitles
    bool isComplete = false;
    QString verifiedBy = {}; // empty: nobody has verified it
    QString organization = {};
    QString history = {};
    QString findings = {};
    QString conclusion = {};
    std::vector<ReportedImage> images = {};
};

// In the language of the user. Raises when the file can't be written.
void WriteTextReport(
    const TextReport& report, const TDBPatient& patient, const TDBStudy& study, const QString& target);
