/*
 * Collects the files of the current, the standard and all configured databases into one list in
 * which each database stands once.
 */
#include "routing/Databases.h"

#include "frame/config/folders/DatabaseName.h"
#include "frame/config/folders/MultiDatabaseConfig.h"

std::vector<ServedDatabase> ServedDatabases()
{
    std::vector<ServedDatabase> databases;
    const auto add = [&databases](const QString& file, bool isInUse) {
        const auto isSame = [name = ParseDatabaseName(file)](const ServedDatabase& database) {
            return ParseDatabaseName(database.file) == name;
        };
        // The first entry wins: a current database that is also configured was added with isInUse
        // true, and its later duplicate is dropped. Names are compared parsed, not as they are
        // spelled.
        if (!file.isEmpty() && std::ranges::none_of(databases, isSame))
            databases.push_back({file, isInUse});
    };
    add(GetCurrentDatabase().file, true);
    add(MultiDatabaseConfig().GetStandardDatabase().databaseFilepath, true);
    for (const TDatabaseItem& item : MultiDatabaseConfig().GetAllDatabases())
        add(item.databaseFilepath, false);
    return databases;
}
