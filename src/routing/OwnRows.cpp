/*
 * Narrows a filter to the rows whose "mac" holds one of this workstation's owner texts; for its
 * own embedded standard database the filter stays as it is.
 */
#include "routing/OwnRows.h"

#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/NetworkAdapter.h"

namespace {

QString OwnTexts()
{
    const QStringList texts = GetOwnerTexts() << GetMACAddressText(); // former versions wrote the MAC address
    return u'|' + texts.join(u'|') + u'|';
}

}

bool IsOwnFile(const QString& database)
{
    const DatabaseName name = ParseDatabaseName(database);
    return name.IsEmbedded()
        && name == ParseDatabaseName(MultiDatabaseConfig().GetStandardDatabase().databaseFilepath);
}

void AddOwnRows(TSqlFilter& filter, const QString& database)
{
    if (IsOwnFile(database))
        return;
    // The bars on both sides make only whole texts match: "|PC1|" isn't found in "|PC10|".
    filter.Add(QStringLiteral("POSITION('|' || COALESCE(mac, '') || '|' IN CAST(%1 AS VARCHAR(1000))) > 0"),
        OwnTexts());
}
