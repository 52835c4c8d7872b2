// From the 16-bit values of a grey picture to the grey levels of the screen.
#pragma once

#include <QPointF>

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

class TDataset;

// The inner control points of a tone curve from (0, 0) to (1, 1): x is the place within the window, y the
// brightness.
using TonePivots = std::array<QPointF, 4>;
inline constexpr TonePivots kStraightPivots{{{0.2, 0.2}, {0.4, 0.4}, {0.6, 0.6}, {0.8, 0.8}}};

// A table that the image itself brings.
struct VoiLut
{
    std::vector<std::uint16_t> values; // never empty
    int first = 0;                     // the value that the first entry is for
};

// Nothing when the data set has no whole table of that number.
std::optional<VoiLut> ReadVoiLut(const TDataset& dataset, int index, bool isSigned);

struct GreyMapping
{
    double window = 0; // width and centre, in modality units
    double level = 0;
    double slope = 1; // from stored values to modality units
    double intercept = 0;
    bool isSigned = false; // the picture holds signed values raised by 32768
    bool inverted = false; // high values are dark
    TonePivots pivots = kStraightPivots;
    double dynamic = 0;             // bends the tone curve, 0 leaves it
    const VoiLut* voiLut = nullptr; // in place of window and curve
};

// One grey level for each of the 65536 values of the picture.
std::vector<std::uint8_t> MakeGreyTable(const GreyMapping& mapping);
