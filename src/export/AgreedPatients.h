// The patients whose images the user hands on.
#pragma once

#include "foundation/identity/ImagedPatient.h"

// Knows of which patients the user has agreed to hand on images. Hours may lie between the choice of images
// and the moment when they leave: somebody may have corrected them meanwhile, or given a study to another
// patient.
class TAgreedPatients
{
public:
    explicit TAgreedPatients(std::vector<ImagedPatient> patients)
        : m_patients(std::move(patients))
    {
    }

    // Asks once about each patient whom the user hasn't named. False when his images stay here. Any thread
    // may call it.
    bool MayLeave(const ImagedPatient& patient);

private:
    std::vector<ImagedPatient> m_patients;
    std::vector<ImagedPatient> m_refused;
};

// The names of the patients as the user reads them, in one line.
QString NamePatients(const std::vector<ImagedPatient>& patients);
