// Several workstations may share a database. Each works off the rows that it has added.
#pragma once

#include "database/connection/SqlFilter.h"

// Whether the database is this workstation's own file, in which every row is its own.
bool IsOwnFile(const QString& database);
// The condition on the column "mac".
void AddOwnRows(TSqlFilter& filter, const QString& database);
