// What an image can have of the numbers that files and other programs tell.
#pragma once

#include <QPointF>

// A kind of number, with the least and the largest size that it has on any image, whatever its sign.
struct ImageNumber
{
    const char* name; // in the log
    double least;
    double most;
};

namespace imagenumber {
inline constexpr ImageNumber PixelSize{"pixel size in mm", 1e-7, 1e4};
inline constexpr ImageNumber PixelShape{"height of a pixel in widths", 1e-3, 1e3};
inline constexpr ImageNumber Place{"place in pixels", 0, 2e5}; // also far beside the longest image
inline constexpr ImageNumber Position{"position in mm", 0, 1e6};
inline constexpr ImageNumber Zoom{"zoom", 1e-6, 1e6};
inline constexpr ImageNumber Slope{"slope of grey values", 1e-20, 1e20};
inline constexpr ImageNumber GreyValue{"grey value", 0, 1e20};
}

// To be asked wherever such a number is read. A well-formed one that no image has would keep a window busy
// for ever when something is drawn there: the caller leaves it out, and the log names it.
bool CanImageHave(const ImageNumber& kind, double value);
inline bool CanImageHave(const ImageNumber& kind, QPointF point)
{
    return CanImageHave(kind, point.x()) && CanImageHave(kind, point.y());
}
