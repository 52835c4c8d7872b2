// Several workstations may share a database. Each works off the rows that it has added.
#pragma once

#include "database/connection/SqlFilter.h"

// The condition on the column "mac". In this workstation's own database file every row is its own.
void AddOwnRows(TSqlFilter& filter, const QString& database);
