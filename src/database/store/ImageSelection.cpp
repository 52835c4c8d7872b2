#include "database/store/ImageSelection.h"

#include "foundation/identity/IDService.h"

const LevelTable& TableOf(ImageLevel level)
{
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
    return keys.studyInstanceUID.trimmed().isEmpty() ? ImageLevel::Patient : ImageLevel::Study;
}

TSqlFilter SelectByKeys(const TImageKeys& keys, ImageLevel level)
{
    const QString name = keys.patientName.trimmed();
    const QString patientID = keys.patientID.trimmed();
    const QString uids[] = {name + patientID, keys.studyInstanceUID.trimmed(),
        StripSeriesUIDSuffix(keys.seriesInstanceUID.trimmed()), keys.sopInstanceUID.trimmed()};
    const char* const columns[] = {"", "stud.tag0020000D", "ser.tag0020000E", "inst.tag00080018"};

    TSqlFilter filter;
    const int deepest = static_cast<int>(level);
    if (uids[deepest].isEmpty()) {
        filter.Add(QStringLiteral("1 = 0"));
        return filter;
    }
    for (int i = 1; i <= deepest; ++i)
        if (!uids[i].isEmpty())
            filter.Add(QLatin1String(columns[i]) + QStringLiteral(" = %1"), uids[i]);
    // A patient is known by both together.
    if (level == ImageLevel::Patient || !name.isEmpty())
        filter.AddText(QStringLiteral("pat.tag00100010"), CutText(name, 255), Wildcards::None);
    if (level == ImageLevel::Patient || !patientID.isEmpty())
        filter.AddText(QStringLiteral("pat.tag00100020"), CutText(patientID, 64), Wildcards::None);
    return filter;
}

QString JoinedTables(ImageLevel level)
{
    const LevelTable& table = TableOf(level);
    if (level == ImageLevel::Patient)
        return QStringLiteral(" FROM %1 %2").arg(table.name, table.alias);
    return JoinedTables(Above(level))
        + QStringLiteral(" JOIN %1 %2 ON %2.%3 = %4.id")
              .arg(table.name, table.alias, table.parentColumn, TableOf(Above(level)).alias);
}
