// From the 16-bit values of a grey picture to the grey levels of the screen.
#pragma once

#include "interfaces/FrameFacts.h"
#include "interfaces/ToneCurve.h"

#include <cstdint>
#include <vector>

class TDataset;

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
    bool isSigned = false;    // the picture holds signed values raised by 32768
    bool inverted = false;    // high values are dark
    bool hasSoftEnds = false; // grey goes over into black and white slowly, beyond the window, as on film
    ToneCurve curve{};
    double dynamic = 0;             // bends the curve, 0 leaves it
    const VoiLut* voiLut = nullptr; // in place of window and curve
};

// One grey level for each of the 65536 values of the picture.
std::vector<std::uint8_t> MakeGreyTable(const GreyMapping& mapping);

// Values in place of those of a picture, which a window without a curve shows as the curve shows the old
// ones.
struct StraightenedValues
{
    std::vector<std::uint16_t> values; // one for each of the 65536 values that a pixel can have
    GreyWindow window;
};

// Takes window and curve of the mapping, not its table. The new values lie among the possible ones, those
// that the picture can have.
StraightenedValues StraightenCurve(const GreyMapping& mapping, PixelRange possible);
