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
