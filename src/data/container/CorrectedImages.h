// Images that somebody corrects while they are loaded.
#pragma once

#include "data/container/PatientTree.h"

// To load an image once more, also when its file goes elsewhere before its turn.
LoadItem LoadAgain(const IDataItem& item);

// An item that is the image's own stays as it is, and only its patient is looked up again.
struct CorrectedImage
{
    std::shared_ptr<TInstance> image;
    std::shared_ptr<IDataItem> now; // made from its corrected file
    bool isParted = false;          // the former patient keeps the study, with his own examination
};

// The images get their new headers, and their series go to the patient whom these name. They keep their
// places on the screen and all that the user did. An image whose file now holds another picture is loaded
// anew. Of a series, images that weren't corrected stay with the former patient, without a place on the
// screen, unless the user works on one of them: then the corrected ones lose theirs. Whoever was the current
// patient stays it when his study was parted. Main thread.
void TakeCorrections(IDataContainer2& container, const std::vector<CorrectedImage>& images);
