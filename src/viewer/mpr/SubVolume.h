// The part of a stack that the user wants to see as a volume.
#pragma once

#include "viewer/mpr/VolumeBuilder.h"

struct SubVolume
{
    StackRange range;            // usable when sliceCount isn't 0
    int count = 0;               // slices of the stack within the range
    double smallestDistance = 0; // of neighbours, in millimetres
    double largestDistance = 0;
    double meanDistance = 0;
    double length = 0;

    bool IsUsable() const { return range.sliceCount > 0; }
    double OutputDistance() const { return length / (range.sliceCount - 1); }
};

// All from 0 to 1: the ends of the part, and how many slices the volume gets, from as many as there are to
// nearly twice that.
SubVolume DescribeSubVolume(const SliceStack& stack, double from, double to, double density);
