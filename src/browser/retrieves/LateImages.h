// Studies that are open while more of them arrives, or somebody corrects them, here or at another
// workstation.
#pragma once

#include "database/store/FoundImages.h"
#include "foundation/identity/ImagedPatient.h"

class TStudyTree;

// From now on all stored images on display follow when another workstation corrects whose they are. Main
// thread.
void WatchOpenStudies();
// Whoever reads a study must not take a part of it for the whole: what the image database gets later of an
// opened study follows by itself, as long as the study is open. Main thread, when these images are about to
// be loaded. The user has asked for all images of a patient, a study or a series, or for one image: then the
// rest of its series doesn't follow, but what comes later does.
void FollowLateImages(const TStudyTree& loaded, ImageLevel level);
// Tells of images whether they have come to a study that is open now since the last look: the next one would
// open them. For whoever closes the study for a while, and must not report them as loaded.
std::function<bool(const TImageRecord& image)> RememberLateImages();

// What the user has opened of the image database: a study, or a series of it.
struct OpenedStudy
{
    ImageDatabase database;
    TImageKeys keys;      // as they were when it was opened
    int row = -1;         // the study's row in the database at that time
    QSet<QString> series; // UIDs
};
// Selects all of its images, whether they can be shown here or not, and those that come later: also when it
// was corrected since, or joined to another part of the same study. From any thread.
TSqlFilter ImagesOf(const OpenedStudy& study);
bool IsSameStudy(const OpenedStudy& one, const OpenedStudy& other);
std::vector<OpenedStudy> GetOpenedStudies(const ImagedPatient& patient);

// Ends the looks into the database before the program ends.
void StopLateImages();
