// How the function keys hang mammograms.
#pragma once

#include "foundation/texts/TextNumbers.h"

#include <span>
#include <string_view>
#include <vector>

// What one area shows.
struct MammoPlace
{
    bool isPrior = false;
    int view = 0; // as IImageItem::GetMammoView says
};

struct MammoLayout
{
    std::string_view guid; // of its command
    const char* name;
    const char* keys;
    text::Number caption;
    const char* argument;
    int columns;
    int rows;
    // Area by area: "C4" is the view 4 of the current study, "P3" the view 3 of the prior one.
    const char* places;
    bool isPixelForPixel = false;

    std::vector<MammoPlace> GetPlaces() const;
};

std::span<const MammoLayout> MammoLayouts();
// The four views of the current study; these stand so already while they are being loaded. Its grid is the
// one that the user has chosen.
MammoLayout FourViewLayout();
