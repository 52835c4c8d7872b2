// Images whose files go while they are loaded.
#pragma once

#include "interfaces/DataItem.h"

// To be called before the item's file is used for something new. Another workstation may have moved a stored
// one to an archive since the item was made: then the item learns where it is now. Who gave one that isn't
// stored may have deleted it: then the item gets a copy. From any thread.
void FollowFile(IDataItem& item);
