// How images are spread over films or pages.
#pragma once

#include "interfaces/ViewItem.h"

#include <vector>

// Some may be null: fields that stay empty.
using PrintFields = std::vector<std::shared_ptr<IViewItem>>;

// Slices of one series that lie alike, and those of another that show them from a different side.
struct TCorrespondence
{
    PrintFields images;
    PrintFields scouts;
};
// In the order of their first images. Every image is in one of them.
std::vector<TCorrespondence> FindCorrespondences(const PrintFields& views);

// A film or a sheet of paper, lying as the user sees it.
struct PrintPage
{
    QSizeF size{1000, 1000}; // pixels
    int resolution = 300;    // dots an inch
};
// With which letters and lines are drawn: they are smaller where many images share a page, but not as much as
// the images.
int GetLetterResolution(const PrintPage& page, int fieldCount);

// Page after page, all of them whole: their count is a multiple of that of the fields.
PrintFields MakePages(const PrintFields& views, int fieldCount);
// Each stack begins a page, and each of its pages with its scout. There must be two fields at least.
PrintFields MakePages(const std::vector<TCorrespondence>& stacks, int fieldCount);
