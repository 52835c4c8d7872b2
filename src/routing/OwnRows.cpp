#include "routing/OwnRows.h"

#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "platform/NetworkAdapter.h"

namespace {

// A workstation that was docked when it added a row still knows it without the dock's adapter.
QString OwnAddresses()
{
    QStringList addresses;
    while (const auto address = GetMACAddress(int(addresses.size())))
        addresses << MACAddressToText(*address);
    return u'|' + addresses.join(u'|') + u'|';
}

}

void AddOwnRows(TSqlFilter& filter, const QString& database)
{
    const DatabaseName name = ParseDatabaseName(database);
    if (name.IsEmbedded()
        && name == ParseDatabaseName(MultiDatabaseConfig().GetStandardDatabase().databaseFilepath))
        return;
    filter.Add(QStringLiteral("POSITION('|' || COALESCE(mac, '') || '|' IN CAST(%1 AS VARCHAR(1000))) > 0"),
        OwnAddresses());
}
