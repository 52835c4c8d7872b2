// The images of a series that lie behind each other and together are a block of the patient.
#pragma once

#include "interfaces/DataItem.h"

struct StackSlice
{
    std::shared_ptr<IImageItem> image;
    double position = 0; // millimetres from the first slice, along the normal
};

// Slices by position, each place once.
using SliceStack = std::vector<StackSlice>;

// The slices that lie as the reference does, in its frame of reference, beside and behind it. Where a place
// was scanned several times, as for time points or echoes, the slice of the reference's run. Less than two
// slices are no block.
SliceStack SelectStack(
    const std::vector<std::shared_ptr<IImageItem>>& images, const std::shared_ptr<IImageItem>& reference);

// The distance between neighbours that most of the stack has, in millimetres.
double TypicalDistance(const SliceStack& stack);

// Between slices so far apart lies tissue that nobody scanned.
bool IsGap(double distance, double typicalDistance);
