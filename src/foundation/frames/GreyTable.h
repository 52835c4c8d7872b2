// From the 16-bit values of a grey picture to the grey levels of the screen.
#pragma once

#include "interfaces/ToneCurve.h"

#include <cstdint>
#include <optional>
#include <vector>

class TDataset;

// From stored values to the units of the modality, as Hounsfield units.
struct Rescale
{
    double slope = 1; // never 0
    double intercept = 0;

    double ToUnits(double stored) const { return stored * slope + intercept; }
    double ToStored(double units) const { return (units - intercept) / slope; }
};

// A missing or useless value leaves what a new Rescale has.
Rescale ReadRescale(const TDataset& dataset);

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
    Rescale rescale{};
    bool isSigned = false; // the picture holds signed values raised by 32768
    bool inverted = false; // high values are dark
    ToneCurve curve{};
    double dynamic = 0;             // bends the curve, 0 leaves it
    const VoiLut* voiLut = nullptr; // in place of window and curve
};

// One grey level for each of the 65536 values of the picture.
std::vector<std::uint8_t> MakeGreyTable(const GreyMapping& mapping);
