// Finds the protocols and layouts that fit a patient's studies. Pure functions.
#pragma once

#include "viewer/protocols/HangableStudies.h"
#include "viewer/protocols/HangingProtocol.h"

#include <optional>
#include <span>

struct LayoutRating
{
    const THangingProtocolLayout* layout = nullptr;
    int score = 0; // met restrictions of all positions
    // The series of each position; null where it stays empty. They point into the studies.
    std::vector<const HangableSeries*> series = {};
};

struct ProtocolRating
{
    const THangingProtocol* protocol = nullptr;
    int score = 0;                     // met restrictions on the study, 0 to 2
    std::vector<LayoutRating> layouts; // never empty
};

// A series hangs once. Nothing when the layout doesn't fit.
std::optional<LayoutRating> RateLayout(const THangingProtocolLayout& layout, const HangableStudies& studies);

// The protocols that fit the newest study, in their order or the best first. In the second case the one that
// was kept last comes first among equals. Layouts come as in the file, unless the protocol wants the best
// first.
std::vector<ProtocolRating> MatchProtocols(
    std::span<const THangingProtocol> protocols, const HangableStudies& studies, bool orderByQuality);

// Makes a protocol without layouts that fits studies like the newest one.
THangingProtocol CaptureProtocol(const HangableStudies& studies);

// Makes the layout that hangs these studies as they hang now. The keys say what each area shows; an empty one
// is an empty area.
THangingProtocolLayout CaptureLayout(
    int rows, int columns, const std::vector<QString>& shownKeys, const HangableStudies& studies);
