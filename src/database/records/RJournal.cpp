#include "database/records/RJournal.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"

QStringList TRJournal::GetBodyParts()
{
    TSqlQuery query(GetConnection(), "SELECT DISTINCT body FROM journal WHERE body > '' ORDER BY 1");
    query.Exec();
    QStringList parts;
    while (query.Next())
        parts << query.GetText(0);
    return parts;
}

void TRJournal::UpdateSOPInstanceUID(const QString& oldUID, const QString& newUID)
{
    if (oldUID.trimmed().isEmpty() || newUID.trimmed().isEmpty())
        throw Exception(QStringLiteral("SOPInstance(s) not Assignd!"));
    TSqlQuery(GetConnection(), "UPDATE journal SET sopinstanceuid = :new WHERE sopinstanceuid = :old")
        .Bind("new", newUID.trimmed())
        .Bind("old", oldUID.trimmed())
        .Exec();
}
