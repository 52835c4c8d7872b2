// From a stack of slices to a volume.
#pragma once

#include "viewer/mpr/SliceStack.h"
#include "viewer/mpr/Volume.h"

#include <functional>
#include <stop_token>

// The part of a stack that becomes a volume.
struct StackRange
{
    int first = 0; // slices of the stack
    int last = 0;
    int sliceCount = 0; // of the volume, at least 2
};

std::int64_t VolumeBytes(const SliceStack& stack, int sliceCount);

// Makes evenly spaced slices, in the grey values of the reference. Raises an exception that names the image
// when one can't be read, and EAbort when it is stopped. Pixels that nobody had in memory are given up again.
// Progress gets the finished part of the work, from 0 to 1; several threads call it, one at a time.
std::shared_ptr<const Volume> BuildVolume(const SliceStack& stack, const IImageItem& reference,
    const StackRange& range, const std::function<void(double)>& progress, const std::stop_token& stop);
