// What the header of an image says of one of its frames.
#pragma once

#include "interfaces/Geometry.h"

#include <algorithm>
#include <cmath>
#include <optional>

// Stored values from the lowest to the highest.
struct PixelRange
{
    int minimum = 0;
    int maximum = 0;

    friend bool operator==(const PixelRange&, const PixelRange&) = default;
};

// Leads from stored values to the units of the modality, as Hounsfield units.
struct Rescale
{
    double slope = 1; // never 0
    double intercept = 0;

    double ToUnits(double stored) const { return stored * slope + intercept; }
    double ToStored(double units) const { return (units - intercept) / slope; }

    // The least difference in units that is told or chosen: 1, or a power of ten below it that no stored step
    // falls short of.
    double Precision() const { return 1 / StepsPerUnit(); }
    // Halves go down, so that the middle of a range and its whole width lead back to its lower end.
    double Rounded(double units) const { return std::ceil(units * StepsPerUnit() - 0.5) / StepsPerUnit(); }

private:
    double StepsPerUnit() const
    {
        return std::pow(10, std::max(std::ceil(-std::log10(std::abs(slope))), 0.0));
    }
};

// The values between black and white, in units of the modality.
struct GreyWindow
{
    double width = 0; // above 0
    double centre = 0;

    friend bool operator==(const GreyWindow&, const GreyWindow&) = default;
};

struct FrameFacts
{
    QSizeF pixelSpacing{0, 0}; // millimetres between columns and between rows, 0 when unknown
    bool isMagnified = false; // the spacing is that at the detector, where the patient appears clearly larger
    std::optional<ImagePlane> plane{};
    Rescale rescale{};
    std::optional<GreyWindow> window{};
    bool hasSoftEnds = false;            // any window of it, as GreyMapping has it
    std::optional<PixelRange> padding{}; // values of pixels that belong to no image
};
