// Which lines a view shows of other slices.
#pragma once

#include "filters/scout/ScoutFilter.h"
#include "filters/scout/StackEnds.h"

// A slice that may be drawn as a line on views of other series.
struct CuttingSlice
{
    SliceFrame slice;
    bool isFocused = false; // the user looks at it; the last of all
};

SliceFrame SliceOf(const std::shared_ptr<IViewItem>& view); // without image for null

// The lines of the slices that belong to the same patient and study and lie in the same space.
std::vector<ScoutLine> MakeScoutLines(const SliceFrame& shown, const std::vector<CuttingSlice>& slices);
// Gives the view these lines, and repaints it when it had others.
void ShowScoutLines(
    const std::shared_ptr<TScoutFilter>& filter, IViewItem& view, std::vector<ScoutLine> lines);
