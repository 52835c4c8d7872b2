// Zooms, moves, turns and mirrors a picture into another buffer, all at once.
#pragma once

#include "interfaces/Buffers.h"
#include "interfaces/TransformInfo.h"

#include <QRect>

#include <optional>

enum class Interpolation
{
    Nearest,
    Bilinear,
    Bicubic,      // grey pictures only
    AreaReduction // the mean of all pixels that fall on one, for strongly reduced grey pictures
};

// Fills the whole target: 16-bit grey or RGB32, as the source. The transform's image and view sizes are those
// of the buffers. Gives the part of the target that shows the image; the rest has the background value.
// Interpolation needs neighbours, so a picture loses its outermost pixels by it. Nothing, and nothing
// written, when the buffers don't fit.
std::optional<QRect> ResampleImage(IImgBuffer& source, IImgBuffer& target, const TTransformInfo& transform,
    Interpolation interpolation, std::uint32_t background);
