// Slices of places that were scanned several times.
#pragma once

#include <vector>

// One of the parallel slices of a series.
struct SlicePlace
{
    double along;       // the normal, in millimetres
    int instanceNumber; // tells which slice at a place was taken first
    int index;          // among the caller's slices
};

// One slice for each place, by position. Where a place was scanned several times, as for time points, echoes
// or strengths of diffusion, the slice of the run to which the one with the reference's index belongs.
std::vector<SlicePlace> SelectRun(std::vector<SlicePlace> slices, int reference, double samePlace);
