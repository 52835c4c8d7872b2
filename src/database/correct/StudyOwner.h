// Whose a study is that was corrected: its images tell, whichever way that was done.
#pragma once

#include "database/records/DBPatient.h"
#include "database/store/FoundImages.h"

// Whether the patient had the study before a correction, or has it. An anonymous copy that kept the UID of
// its study is another patient's. Nothing without images.
std::optional<bool> WasStudyOf(int studyDBID, const PatientIdentity& patient, const ImageDatabase& database,
    const IConnection& connection);

// The patient who has the study by now, of which an image still comes under his former name or ID. Nothing
// when the study is there as the image says, or isn't there at all.
std::optional<TDBPatient> FindNewOwner(
    const TDataset& image, const ImageDatabase& database, const IConnection& connection);
