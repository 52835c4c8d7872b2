// From decoded pixels to the buffer that the filter chain starts from.
#pragma once

#include "foundation/frames/PixelRange.h"
#include "interfaces/DataItem.h"

struct ColourPalette;

enum class DisplayFormat
{
    None,  // can't be shown
    Grey,  // 16 bits a pixel; signed values are raised by 32768
    Colour // RGB32
};

DisplayFormat GetDisplayFormat(const PixelDescription& description);
// Tells the user why an image can't be shown; empty when it can.
QString WhyNotShown(const PixelDescription& description);

// Writes every pixel of the target, which has the size of the frame and the format that GetDisplayFormat
// names. Colours of an unknown kind become black. False, and nothing written, when the frame is shorter than
// described, a palette is missing or the target doesn't fit. Levels gets the values written to a grey target.
bool ConvertPixels(const PixelDescription& description, const TPixelBlock& frame,
    const ColourPalette* palette, IImgBuffer& target, TPixelLevels* levels = nullptr);

// ConvertPixels for a frame of an item, with what the item's data set tells. The item gets the range of the
// frame's values.
bool FetchPixels(IImageItem& item, int frame, const TPixelBlock& pixels, IImgBuffer& target);

struct RawFetchResult
{
    std::shared_ptr<IImgBuffer> buffer;
    bool unsuitable = false; // without a buffer: there will never be one; else memory was short
};

// FetchPixels into a new buffer.
RawFetchResult RawFetchData(IImageItem& item, int frame, const TPixelBlock& pixels);
