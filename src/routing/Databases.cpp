#include "routing/Databases.h"

#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/MultiDatabaseConfig.h"

std::vector<QString> ServedDatabases()
{
    const QString own = MultiDatabaseConfig().GetStandardDatabase().databaseFilepath;
    const QString current = GetCurrentDatabase().file;
    if (own.isEmpty() || ParseDatabaseName(own) == ParseDatabaseName(current))
        return {current};
    return {own, current};
}

ImageDatabase FindDatabase(const QString& file)
{
    const DatabaseName name = ParseDatabaseName(file);
    if (const ImageDatabase current = GetCurrentDatabase(); ParseDatabaseName(current.file) == name)
        return current;
    std::vector<TDatabaseItem> items = MultiDatabaseConfig().Databases;
    items.push_back(MultiDatabaseConfig().GetStandardDatabase());
    for (const TDatabaseItem& item : items)
        if (ParseDatabaseName(item.databaseFilepath) == name)
            return FoldersOf(item);
    throw EAbort(QStringLiteral("The database %1 isn't configured.").arg(file));
}
