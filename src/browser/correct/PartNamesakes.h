// Parts patients of one name whom a former version has joined (TCorrection), while the user waits: all windows
// go on painting, and the viewer windows show how far it is when it takes long.
#pragma once

#include "database/records/DBPatient.h"
#include "interfaces/DataBase.h"

int PartNamesakes(const TDBPatient& patient);
TImageKeys PartNamesakes(const TImageKeys& keys);
