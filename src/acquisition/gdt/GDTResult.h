// Tells the practice's software what has become of an examination.
#pragma once

#include "database/records/DBPatient.h"
#include "database/records/DBStudy.h"
#include "database/store/FoundImages.h"

// Nothing happens unless the settings ask for it. Waits a few seconds for thumbnails that are still being
// drawn, so it is for a thread. Raises when the file can't be written.
void WriteGDTResult(const TDBPatient& patient, const TDBStudy& study, const ImageDatabase& database);
