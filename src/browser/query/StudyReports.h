// Report files that a disc or an installation brings for its studies.
#pragma once

#include "browser/sources/DicomSource.h"

#include <optional>

// The report of studies whose attribute has that value.
struct TTavikReportDef
{
    DicomTag tag = 0;
    QString id;
    QString report; // a file
};
using TTavikReportDefs = std::vector<TTavikReportDef>;

// Reads one line of a definition file. The answer is empty for lines around the definitions. Raises for a
// line that can't be read.
std::optional<TTavikReportDef> ParseReportLine(const QString& line);
// Raises with the number of the line that can't be read.
TTavikReportDefs ParseReportLines(const QStringList& lines);
// Finds the report of the first definition that fits the study; empty when none does.
QString FindReport(const TQueryItems& study, const TTavikReportDefs& definitions);

// The reports of one disc: by the file "Reports.def" beside its directory, else by that in the data folder.
class TStudyReports
{
public:
    explicit TStudyReports(const QString& disc);

    // An existing file, or empty.
    QString Find(const TQueryItems& study) const;

private:
    void Load(const QString& fileName);
    QString Locate(const QString& report) const;

    QString m_disc; // empty when the definitions are those of the installation
    TTavikReportDefs m_definitions;
};
