// Where slices cut each other.
#pragma once

#include "interfaces/Geometry.h"

#include <QLineF>

#include <optional>

struct Slice
{
    ImagePlane plane;
    QSize pixels; // columns and rows
};

// The part of the other slice that lies in the plane of this one, in image points of this one. Nothing for
// slices that don't meet or are parallel.
std::optional<QLineF> CutSlice(const Slice& slice, const Slice& other);
