// Sends images as they look on the screen.
#pragma once

#include "data/container/MeantImages.h"
#include "interfaces/ViewItem.h"

// Those of the patient of the active image, from all viewer windows; the user chooses whether all or only the
// selected ones.
void SendViewerImages(const IViewItem& active, QWidget* parent);
// False when there are none or the user cancels.
bool SendItems(const std::vector<MeantImage>& images, QWidget* parent);
