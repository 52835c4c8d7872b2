// The databases whose queues and rules this workstation works off.
#pragma once

#include "database/store/FoundImages.h"

// The workstation's own, and the one in use when that is another.
std::vector<QString> ServedDatabases();
