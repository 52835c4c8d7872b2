// The colours of images whose pixels are numbers of colours.
#pragma once

#include <QRgb>

#include <optional>
#include <vector>

class TDataset;

struct ColourPalette
{
    std::vector<QRgb> colours; // never empty
    int first = 0;             // the pixel value of the first colour; values outside take the nearest

    QRgb At(int value) const;
};

// Nothing when the data set has no whole palette.
std::optional<ColourPalette> ReadColourPalette(const TDataset& dataset);
