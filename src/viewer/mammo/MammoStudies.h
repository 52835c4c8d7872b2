// The mammograms of a patient.
#pragma once

#include <array>
#include <memory>

class IImageItem;
class TPatient;
class TSeries;

struct MammoStudies
{
    // The series of each view, from 1; null where there is none.
    using Views = std::array<std::shared_ptr<TSeries>, 5>;

    Views current; // of the newest study with mammograms
    Views prior;   // of the one before
};

// Of several images of one view, one of the whole breast is taken, then one made for presentation, then the
// newest.
MammoStudies CollectMammograms(const TPatient& patient);

// Whether the first of two images of one view is of a newer study, or rather to be shown.
bool ComesBefore(IImageItem& image, IImageItem& other);
