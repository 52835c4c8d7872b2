// Studies that are corrected at another workstation while they are on display here.
#pragma once

#include "data/container/CorrectedImages.h"

#include <stop_token>

// What is on display, for a look from another thread.
struct StudyOnDisplay
{
    std::vector<std::shared_ptr<TInstance>> stored;
    std::vector<std::shared_ptr<TInstance>> unsaved; // images that were made here and aren't stored yet
};
// Main thread.
std::vector<StudyOnDisplay> FindStudiesOnDisplay();

// The images whose files were corrected since they were loaded. Those of the same studies that aren't stored
// yet go along with them. So do all images of an animal whose date of birth has become known. Any thread.
std::vector<CorrectedImage> FindCorrections(
    const std::vector<StudyOnDisplay>& studies, const std::stop_token& stop);

// The studies that were deleted since they were opened. Any thread.
std::vector<StudyOnDisplay> FindDeleted(const std::vector<StudyOnDisplay>& studies);

// The screen shows the new names at once, and the user learns what has changed. Nothing that he did gets
// lost. Main thread.
void ShowCorrections(const std::vector<CorrectedImage>& images);
