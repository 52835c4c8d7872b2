// The databases whose queues this workstation works off.
#pragma once

#include "database/store/FoundImages.h"

struct ServedDatabase
{
    QString file;
    bool isInUse; // the workstation's own, and the one that the user looks at
};

// Those in use come first. The others may hold what the user sent before turning to another one.
std::vector<ServedDatabase> ServedDatabases();
