// Small pictures for the tests of codecs.
#pragma once

#include "data/codecs/DecodedPicture.h"

#include <QByteArray>

#include <random>

// A slope with noise that uses the whole range of values. Two bytes a sample above 8 bits.
inline std::vector<std::uint8_t> MakePixels(const PixelDescription& layout, int noise = 100)
{
    // The seed depends on the layout alone, so two calls with the same layout and noise give the
    // same pixels.
    std::mt19937 random(layout.columns * 31 + layout.bitsStored);
    const int highest = (1 << layout.bitsStored) - 1;
    std::vector<std::uint8_t> pixels;
    for (int y = 0; y < layout.rows; ++y)
        for (int x = 0; x < layout.columns; ++x)
            for (int sample = 0; sample < layout.samplesPerPixel; ++sample) {
                // The slope rises towards the lower right corner, and the second and third sample
                // get a half and a third of it. In a 9 x 7 picture of 12 bits the last pixel has
                // 14 * 4095 / 16 = 3583.
                const int slope = (x + y) * highest / (layout.columns + layout.rows) / (sample + 1);
                const int deviation = static_cast<int>(random() % (highest + 1)) * noise / 100;
                // At a noise of 100 the slope is dropped and the values are purely random. Below
                // that the sum is capped, so it can't spill into bits above bitsStored.
                const int value = noise < 100 ? std::min(slope + deviation, highest) : deviation;
                pixels.push_back(static_cast<std::uint8_t>(value));
                if (layout.BytesPerSample() == 2)
                    pixels.push_back(static_cast<std::uint8_t>(value >> 8));
            }
    return pixels;
}

inline bool HoldsPixels(const DecodedPicture& picture, const std::vector<std::uint8_t>& pixels)
{
    return std::ranges::equal(picture.pixels->Bytes(), pixels);
}

// The greatest difference between two pictures' samples.
inline int GreatestError(const DecodedPicture& picture, const std::vector<std::uint8_t>& pixels)
{
    const auto bytes = picture.pixels->Bytes();
    // More than two 16-bit samples can differ, so a wrong size exceeds whatever limit a test sets.
    if (bytes.size() != pixels.size())
        return 1 << 16;
    const std::size_t step = picture.layout.BytesPerSample();
    // Takes a byte index, not a sample index, and puts the low byte first as MakePixels does.
    const auto sample = [step](const auto& from, std::size_t i) {
        return from[i] | (step == 2 ? from[i + 1] << 8 : 0);
    };
    int greatest = 0;
    for (std::size_t i = 0; i < pixels.size(); i += step)
        greatest = std::max(greatest, std::abs(sample(bytes, i) - sample(pixels, i)));
    return greatest;
}
