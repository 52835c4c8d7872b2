/*
 * Turns the keys of an image into SQL for the nested levels patient, study, series and image.
 * LevelOf picks the level, SelectByKeys writes the conditions, and JoinedTables writes the FROM
 * clause with the aliases that those conditions use. A statement must therefore join every table
 * that its conditions name.
 */
#include "database/store/ImageSelection.h"

#include "database/records/DBPatient.h"
#include "foundation/identity/IDService.h"

const LevelTable& TableOf(ImageLevel level)
{
    // In the order of ImageLevel, whose number is the index. The patient has no parent column, as
    // JoinedTables stops there.
    static const LevelTable tables[] = {{"PATIENT", "dicpat", "pat", ""},
        {"STUDY", "dicstud", "stud", "dicpatid"}, {"SERIES", "dicseries", "ser", "dicstudid"},
        {"IMAGE", "dicinstance", "inst", "dicserid"}};
    return tables[static_cast<int>(level)];
}

ImageLevel LevelOf(const TImageKeys& keys)
{
    if (!keys.sopInstanceUID.trimmed().isEmpty())
        return ImageLevel::Image;
    if (!keys.seriesInstanceUID.trimmed().isEmpty())
        return ImageLevel::Series;
    return keys.studyInstanceUID.trimmed().isEmpty() && !keys.lastStudy ? ImageLevel::Patient
                                                                        : ImageLevel::Study;
}

TSqlFilter SelectByKeys(const TImageKeys& keys, ImageLevel level)
{
    // Both arrays are indexed by level too. Entry 0 stays empty, as a patient has no UID.
    const QString uids[] = {{}, keys.studyInstanceUID.trimmed(),
        StripSeriesUIDSuffix(keys.seriesInstanceUID.trimmed()), keys.sopInstanceUID.trimmed()};
    const char* const columns[] = {"", "stud.tag0020000D", "ser.tag0020000E", "inst.tag00080018"};

    TSqlFilter filter;
    const int deepest = static_cast<int>(level);
    const bool isWhole = level == ImageLevel::Patient || (level == ImageLevel::Study && keys.lastStudy);
    // An empty filter would not restrict the statement, so keys without the identifier of their
    // level get a condition that no row meets.
    if (isWhole ? !keys.patient : uids[deepest].isEmpty()) {
        filter.Add(QStringLiteral("1 = 0"));
        return filter;
    }
    for (int i = 1; i <= deepest; ++i)
        if (!uids[i].isEmpty())
            filter.Add(QLatin1String(columns[i]) + QStringLiteral(" = %1"), uids[i]);
    if (keys.patient)
        AddPatient(filter, *keys.patient);
    // keys.patient is set here: without it, isWhole has returned above.
    if (isWhole && keys.birthDate && keys.patient->id.trimmed().isEmpty())
        AddDateOfBirth(filter, *keys.birthDate);
    if (isWhole && keys.lastStudy)
        filter.Add(QStringLiteral("stud.id <= %1"), *keys.lastStudy);
    return filter;
}

QString JoinedTables(ImageLevel level)
{
    const LevelTable& table = TableOf(level);
    if (level == ImageLevel::Patient)
        return QStringLiteral(" FROM %1 %2").arg(table.name, table.alias);
    // For a series: FROM dicpat pat JOIN dicstud stud ON stud.dicpatid = pat.id JOIN dicseries ser
    // ON ser.dicstudid = stud.id.
    return JoinedTables(Above(level))
        + QStringLiteral(" JOIN %1 %2 ON %2.%3 = %4.id")
              .arg(table.name, table.alias, table.parentColumn, TableOf(Above(level)).alias);
}
