// Which lines a view shows of other slices.
#pragma once

#include "filters/scout/ScoutFilter.h"
#include "filters/scout/StackEnds.h"

// A slice that may be drawn as a line on views of other series.
struct CuttingSlice
{
    SliceFrame slice;
    bool isFocused = false; // the slice that the user looks at; it comes last, over the others
};

SliceFrame SliceOf(const std::shared_ptr<IViewItem>& view); // has no image when the view is null

// The lines of the slices that belong to the same patient and study and lie in the same space.
std::vector<ScoutLine> MakeScoutLines(const SliceFrame& shown, const std::vector<CuttingSlice>& slices);
// Gives the view these lines, and repaints it when it had others.
void ShowScoutLines(
    const std::shared_ptr<TScoutFilter>& filter, IViewItem& view, std::vector<ScoutLine> lines);
