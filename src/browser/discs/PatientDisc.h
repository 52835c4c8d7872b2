#pragma once

#include "export/discs/ImageBurner.h"
#include "export/discs/PatientMediumImageBuilder.h"

// A disc that is ready to be written.
struct PatientDisc
{
    std::unique_ptr<TDiscFolder> folder;
    QString label = {};
    PatientsOnMedium patients = {};
    // These are known for an encrypted disc only.
    QString password = {};
    int passwordID = 0;
};

// Makes the disc; called in the thread of the run. Asks the user when images are missing or other than
// expected. Raises when there will be no disc, and EAbort when the user wants none.
PatientDisc MakePatientDisc(TExportRun& run, const std::vector<ImageToExport>& images,
    const TPatientMediumOptions& options, bool isEncrypted, const DiscSettings& settings);

// Nobody needs the password of a disc that doesn't exist.
void WithdrawPassword(const PatientDisc& disc);
