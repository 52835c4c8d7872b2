/*
 * Writes an archive database as an indented text. One joined query gives a row per series, and a
 * patient or study line is added only where its id differs from that of the row before.
 */
#include "database/archive/ArchiveContent.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "foundation/files/FileUtilities.h"
#include "foundation/identity/PersonName.h"
#include "foundation/texts/DisplayText.h"

namespace {

QString DateText(const TSqlQuery& row, int column)
{
    return DateToDisplayText(row.GetDateTime(column).date());
}

}

void WriteArchiveContent(const QString& databaseFile, const QString& fileName, const QString& header)
{
    // Inner joins leave out patients without a study and studies without a series. The ids in the
    // order keep namesakes, and studies of the same time, from mixing, which would repeat their
    // headings.
    TSqlQuery row(GetConnection(databaseFile),
        "SELECT pat.id, stud.id, pat.tag00100010, pat.tag00100020, pat.tag00100030, stud.tag00081030, "
        "stud.tag00080020, stud.tag00080030, ser.tag0008103E, ser.tag00080021, ser.tag00080060, "
        "ser.seriesfilename FROM dicpat pat JOIN dicstud stud ON stud.dicpatid = pat.id "
        "JOIN dicseries ser ON ser.dicstudid = stud.id "
        "ORDER BY pat.tag00100010, pat.id, stud.tag00080020, stud.tag00080030, stud.id, ser.tag00080021");
    QStringList lines{header};
    int patient = -1;
    int study = -1;
    row.Exec();
    while (row.Next()) {
        // The exchange stores the new id and yields the previous one: patients 4, 4, 7 get a
        // heading at the first and third row.
        if (std::exchange(patient, row.GetInt(0)) != row.GetInt(0))
            lines << QString()
                  << QStringLiteral("Patient: %1, %2, %3")
                         .arg(PersonNameToDisplayText(row.GetText(2)), row.GetText(3), DateText(row, 4));
        if (std::exchange(study, row.GetInt(1)) != row.GetInt(1))
            lines << QStringLiteral("  Study: \"%1\", %2, %3")
                         .arg(row.GetText(5), DateText(row, 6), DicomTimeToDisplayText(row.GetText(7)));
        lines << QStringLiteral("    Serie: \"%1\", %2, %3, %4")
                     .arg(row.GetText(8), DateText(row, 9), row.GetText(10), row.GetText(11));
    }
    WriteTextFile(fileName, lines);
}
