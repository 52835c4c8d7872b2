// Stored images whose files go to an archive while they are loaded.
#pragma once

#include "interfaces/DataItem.h"

// To be called before the item's file is used for something new: another workstation may have moved it since
// the item was made. Then the item learns where it is now. From any thread.
void FollowFile(IDataItem& item);
