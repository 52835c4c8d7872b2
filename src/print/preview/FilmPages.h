// How images are spread over films or pages.
#pragma once

#include "interfaces/ViewItem.h"

#include <vector>

// The images of the fields, one after the other. Fields that stay empty are null.
using PrintFields = std::vector<std::shared_ptr<IViewItem>>;

// Slices of one series that lie alike, and those of another that show them from a different side.
struct TCorrespondence
{
    PrintFields images;
    PrintFields scouts;
};
// Sorts all images into stacks, which stand in the order of their first images.
std::vector<TCorrespondence> FindCorrespondences(const PrintFields& views);

// A film or a sheet of paper, lying as the user sees it.
struct PrintPage
{
    QSizeF size{1000, 1000}; // pixels
    int resolution = 300;    // dots an inch
};
// The resolution for which letters and lines are drawn. Where many images share a page they are smaller, but
// not as much smaller as the images.
int GetLetterResolution(const PrintPage& page, int fieldCount);

// Puts the images onto pages. The last page is filled up with empty fields.
PrintFields MakePages(const PrintFields& views, int fieldCount);
// Each stack begins a page, and each of its pages with its scout. There must be two fields at least.
PrintFields MakePages(const std::vector<TCorrespondence>& stacks, int fieldCount);
